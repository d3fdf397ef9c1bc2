<?xml version="1.0" encoding="utf-8"?>
<!-- The rules that hit, as CSV: a line for each rule. -->
<xsl:stylesheet version="1.0" xmlns:xsl="http://www.w3.org/1999/XSL/Transform">
  <xsl:import href="shared_csv.xsl"/>

  <xsl:template name="head">Filter,Rule,Mails</xsl:template>

  <xsl:template match="PLUG_IN" mode="row">
    <xsl:for-each select="RULE">
      <xsl:sort select="TOTAL" data-type="number" order="descending"/>
      <xsl:apply-templates select="../NAME" mode="field"/>
      <xsl:text>,</xsl:text>
      <xsl:apply-templates select="NAME" mode="field"/>
      <xsl:value-of select="concat(',', TOTAL, $line-end)"/>
    </xsl:for-each>
  </xsl:template>
</xsl:stylesheet>
