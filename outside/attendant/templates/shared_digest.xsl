<?xml version="1.0" encoding="utf-8"?>
<!-- What the two forms of a digest share. The document is DIGEST around one RECIPIENT, which always has its TOTALS. -->
<xsl:stylesheet version="1.0" xmlns:xsl="http://www.w3.org/1999/XSL/Transform">
  <xsl:import href="shared_text.xsl"/>

  <xsl:param name="period"/>
  <xsl:param name="totals"/> <!-- "yes" when they are to be shown -->

  <xsl:variable name="digest" select="/DIGEST/RECIPIENT"/>
  <xsl:variable name="whose">
    <xsl:value-of select="$digest/ADDRESS"/>
    <xsl:if test="not($digest/ADDRESS)">All recipients</xsl:if>
  </xsl:variable>
  <xsl:variable name="filters" select="$digest/FILTERS/FILTER[. > 0]"/>

  <xsl:variable name="older" select="count($digest/SPAMLIST/MAIL) - 1000"/>
  <xsl:variable name="newest" select="$digest/SPAMLIST/MAIL[position() > $older]"/>
  <xsl:variable name="left-out">
    <xsl:if test="$older > 0">
      <xsl:text>These are the newest 1,000. The list leaves out </xsl:text>
      <xsl:call-template name="counted">
        <xsl:with-param name="value" select="$older"/>
        <xsl:with-param name="noun" select="'older mail'"/>
      </xsl:call-template>
      <xsl:text>.</xsl:text>
    </xsl:if>
  </xsl:variable>

  <xsl:variable name="advice">
    <xsl:text>Quillon, your mail filter, has sent this digest by itself.</xsl:text>
    <xsl:if test="$digest/ADDRESS"> If you miss a mail that it took for spam, ask your administrator.</xsl:if>
  </xsl:variable>

  <xsl:template match="FILTER" mode="label">
    <xsl:value-of select="$digest/HEADERS/*[name() = current()/@name]"/>
  </xsl:template>
</xsl:stylesheet>
