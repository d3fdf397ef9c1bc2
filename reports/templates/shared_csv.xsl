<?xml version="1.0" encoding="utf-8"?>
<!-- A report as CSV by RFC 4180: one head line, then a line for each row. -->
<xsl:stylesheet version="1.0" xmlns:xsl="http://www.w3.org/1999/XSL/Transform">
  <xsl:import href="shared_rows.xsl"/>
  <xsl:output method="text" encoding="utf-8"/>

  <xsl:variable name="line-end" select="'&#13;&#10;'"/>

  <xsl:template match="/">
    <xsl:call-template name="head"/>
    <xsl:value-of select="$line-end"/>
    <xsl:call-template name="rows"/>
  </xsl:template>

  <xsl:template name="head">
    <xsl:for-each select="$labels">
      <xsl:if test="position() > 1">,</xsl:if>
      <xsl:apply-templates select="." mode="field"/>
    </xsl:for-each>
  </xsl:template>

  <xsl:template match="*" mode="row">
    <xsl:apply-templates select="*[1]" mode="field"/>
    <xsl:for-each select="*[@Limit]">,<xsl:value-of select="."/></xsl:for-each>
    <xsl:value-of select="$line-end"/>
  </xsl:template>

  <xsl:template match="*" mode="field">
    <xsl:choose>
      <xsl:when test="normalize-space() and translate(., ',;&#9;&quot;&#13;&#10;', '') != .">
        <xsl:text>"</xsl:text>
        <xsl:call-template name="cells"/>
        <xsl:text>"</xsl:text>
      </xsl:when>
      <xsl:otherwise>
        <xsl:call-template name="apostrophe"/>
        <xsl:apply-templates select="." mode="text"/>
      </xsl:otherwise>
    </xsl:choose>
  </xsl:template>

  <!-- Strangers write the subjects, and spreadsheets run formulas. -->
  <xsl:template name="apostrophe">
    <xsl:param name="text" select="string()"/>
    <xsl:variable name="first" select="substring(normalize-space(translate($text, '&quot;', ' ')), 1, 1)"/>
    <xsl:if test="$first != '' and contains('=+-@', $first)">'</xsl:if>
  </xsl:template>

  <!-- One that separates by semicolons finds cells inside a text: to it, these quotes stand in the middle of a cell. -->
  <xsl:template name="cells">
    <xsl:param name="rest" select="string()"/>
    <xsl:variable name="cell" select="substring-before(concat(translate($rest, '&#9;&#13;&#10;', ';;;'), ';'), ';')"/>
    <xsl:variable name="size" select="string-length($cell) + 1"/>
    <xsl:call-template name="apostrophe"><xsl:with-param name="text" select="$cell"/></xsl:call-template>
    <xsl:call-template name="quotes-doubled">
      <xsl:with-param name="rest" select="substring($rest, 1, $size)"/>
    </xsl:call-template>
    <xsl:if test="$size &lt; string-length($rest)">
      <xsl:call-template name="cells"><xsl:with-param name="rest" select="substring($rest, $size + 1)"/></xsl:call-template>
    </xsl:if>
  </xsl:template>

  <xsl:template name="quotes-doubled">
    <xsl:param name="rest" select="string()"/>
    <xsl:choose>
      <xsl:when test="contains($rest, '&quot;')">
        <xsl:value-of select="concat(substring-before($rest, '&quot;'), '&quot;&quot;')"/>
        <xsl:call-template name="quotes-doubled">
          <xsl:with-param name="rest" select="substring-after($rest, '&quot;')"/>
        </xsl:call-template>
      </xsl:when>
      <xsl:otherwise><xsl:value-of select="$rest"/></xsl:otherwise>
    </xsl:choose>
  </xsl:template>
</xsl:stylesheet>
