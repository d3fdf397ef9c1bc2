<?xml version="1.0" encoding="utf-8"?>
<!-- Mail by day, as a page. -->
<xsl:stylesheet version="1.0" xmlns:xsl="http://www.w3.org/1999/XSL/Transform">
  <xsl:import href="shared_traffic.xsl"/>

  <xsl:variable name="title">Mail by day</xsl:variable>
  <xsl:variable name="subtitle">What was received and sent</xsl:variable>
  <xsl:variable name="row-noun" select="'day'"/>

  <xsl:template name="chart">
    <div class="heading"><h2>Mails a day</h2><xsl:call-template name="directions"/></div>
    <xsl:call-template name="columns">
      <xsl:with-param name="whole" select="' IN_AMOUNT OUT_AMOUNT '"/>
      <xsl:with-param name="whole-colour" select="'out'"/>
      <xsl:with-param name="part" select="'IN_AMOUNT'"/>
      <xsl:with-param name="part-colour" select="'in'"/>
    </xsl:call-template>
  </xsl:template>

  <xsl:template match="DAY" mode="tip">
    <xsl:value-of select="concat(IN_AMOUNT, ' received, ', OUT_AMOUNT, ' sent')"/>
  </xsl:template>
</xsl:stylesheet>
