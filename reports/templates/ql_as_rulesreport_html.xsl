<?xml version="1.0" encoding="utf-8"?>
<!-- The rules that hit, as a page. A row is a filter with its rules. -->
<xsl:stylesheet version="1.0" xmlns:xsl="http://www.w3.org/1999/XSL/Transform">
  <xsl:import href="shared_page.xsl"/>
  <xsl:import href="shared_charts.xsl"/>

  <xsl:variable name="title">Rules that hit</xsl:variable>
  <xsl:variable name="subtitle">Why the filters objected to mail</xsl:variable>
  <xsl:variable name="row-noun" select="'filter'"/>
  <xsl:variable name="table-class" select="'rules'"/>

  <xsl:template name="figures">
    <xsl:call-template name="figure">
      <xsl:with-param name="label">Mails</xsl:with-param>
      <xsl:with-param name="value" select="format-number(sum($rows/TOTAL), '#,##0')"/>
    </xsl:call-template>
    <xsl:call-template name="figure">
      <xsl:with-param name="label">Filters that hit</xsl:with-param>
      <xsl:with-param name="value" select="concat(count($rows[RULE]), ' of ', count($rows))"/>
    </xsl:call-template>
    <xsl:call-template name="figure">
      <xsl:with-param name="label">Rules that hit</xsl:with-param>
      <xsl:with-param name="value" select="count($rows/RULE)"/>
    </xsl:call-template>
  </xsl:template>

  <xsl:template name="chart">
    <div class="heading"><h2>The rules that hit most often</h2></div>
    <xsl:call-template name="bars">
      <xsl:with-param name="items" select="$rows/RULE"/>
      <xsl:with-param name="measure" select="' TOTAL '"/>
    </xsl:call-template>
  </xsl:template>

  <xsl:template match="RULE" mode="bar-label"><xsl:apply-templates select="NAME" mode="text"/></xsl:template>
  <xsl:template match="TOTAL" mode="colour">spam</xsl:template>

  <xsl:template name="sort-label">Mails</xsl:template>

  <xsl:template name="head">
    <tr><th>Filter and rule</th><th aria-sort="descending">Mails</th></tr>
  </xsl:template>

  <xsl:template match="PLUG_IN" mode="row">
    <xsl:param name="number"/>
    <tr ID="{$number}" class="filter">
      <xsl:if test="not(RULE)"><xsl:attribute name="class">filter zero</xsl:attribute></xsl:if>
      <td><xsl:apply-templates select="NAME" mode="text"/></td>
      <xsl:apply-templates select="TOTAL" mode="cell"/>
    </tr>
    <xsl:for-each select="RULE">
      <xsl:sort select="TOTAL" data-type="number" order="descending"/>
      <tr class="rule">
        <td><xsl:apply-templates select="NAME" mode="text"/></td>
        <xsl:apply-templates select="TOTAL" mode="cell"/>
      </tr>
    </xsl:for-each>
  </xsl:template>
</xsl:stylesheet>
