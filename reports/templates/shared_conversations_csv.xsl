<?xml version="1.0" encoding="utf-8"?>
<!-- Conversations as CSV: a line for each message. -->
<xsl:stylesheet version="1.0" xmlns:xsl="http://www.w3.org/1999/XSL/Transform">
  <xsl:import href="shared_csv.xsl"/>

  <!-- Conversations come apart from the table, some at a time. There, THREADS keeps their place. -->
  <xsl:template match="/">
    <xsl:apply-templates select="ROW/ADDRESS" mode="row"/>
    <xsl:if test="not(ROW)"><xsl:apply-imports/></xsl:if>
  </xsl:template>

  <xsl:template name="head">
    <xsl:apply-templates select="$labels[1]" mode="field"/>
    <xsl:text>,Subject,Direction,Other party,Date,Size</xsl:text>
  </xsl:template>

  <xsl:template match="ADDRESS" mode="row">
    <xsl:variable name="user"><xsl:apply-templates select="EMAIL" mode="field"/></xsl:variable>
    <xsl:for-each select="THREAD/ITEM">
      <xsl:value-of select="concat($user, ',')"/>
      <xsl:apply-templates select="../*[1]" mode="field"/>
      <xsl:choose>
        <xsl:when test="I_FROM or I_IN = 1">,received,</xsl:when>
        <xsl:otherwise>,sent,</xsl:otherwise>
      </xsl:choose>
      <xsl:apply-templates select="I_REMOTE | I_FROM | I_TO" mode="field"/>
      <xsl:text>,</xsl:text>
      <xsl:apply-templates select="I_FORMATTED_DATE" mode="field"/>
      <xsl:value-of select="concat(',', I_SIZE, $line-end)"/>
    </xsl:for-each>
    <xsl:value-of select="THREADS"/>
  </xsl:template>
</xsl:stylesheet>
