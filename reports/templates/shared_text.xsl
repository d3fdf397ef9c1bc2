<?xml version="1.0" encoding="utf-8"?>
<!-- How texts and numbers are shown, in reports and in digests. -->
<xsl:stylesheet version="1.0" xmlns:xsl="http://www.w3.org/1999/XSL/Transform">
  <xsl:template match="*" mode="text">
    <xsl:choose>
      <xsl:when test="normalize-space()"><xsl:value-of select="."/></xsl:when>
      <xsl:otherwise>(none)</xsl:otherwise>
    </xsl:choose>
  </xsl:template>

  <!-- By itself XPath writes a large number with an exponent. -->
  <xsl:template name="number" match="*" mode="number">
    <xsl:param name="value" select="."/>
    <xsl:value-of select="format-number($value, '#,##0')"/>
  </xsl:template>

  <!-- "1 mail", "2 mails" -->
  <xsl:template name="counted">
    <xsl:param name="value"/>
    <xsl:param name="noun"/>
    <xsl:value-of select="concat(format-number($value, '#,##0'), ' ', $noun)"/>
    <xsl:if test="$value != 1">s</xsl:if>
  </xsl:template>
</xsl:stylesheet>
