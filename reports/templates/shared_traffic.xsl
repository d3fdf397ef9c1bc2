<?xml version="1.0" encoding="utf-8"?>
<!-- The page of a report on received and sent mail, or on one of the two. -->
<xsl:stylesheet version="1.0" xmlns:xsl="http://www.w3.org/1999/XSL/Transform">
  <xsl:import href="shared_page.xsl"/>
  <xsl:import href="shared_charts.xsl"/>

  <xsl:variable name="table-class" select="concat('stacked', substring(' two', 1, 4 * (count($totals) = 2)))"/>

  <!-- The number of mails comes before their size. -->
  <xsl:template name="figures">
    <xsl:for-each select="$totals">
      <xsl:call-template name="total-figure">
        <xsl:with-param name="column" select="position() + 2 * (position() mod 2) - 1"/>
      </xsl:call-template>
    </xsl:for-each>
  </xsl:template>

  <xsl:template name="directions">
    <p class="legend">
      <span><i class="in"/>Received</span>
      <span><i class="out"/>Sent</span>
    </p>
  </xsl:template>

  <!-- By the column that the table is sorted by, or else by the number of mails. -->
  <xsl:template name="chart">
    <div class="heading">
      <h2>
        <xsl:if test="$sorted"><xsl:call-template name="sort-label"/>: the largest</xsl:if>
        <xsl:if test="not($sorted)">The <xsl:value-of select="$row-noun"/>s with the most mails</xsl:if>
      </h2>
      <xsl:if test="not($sorted) and $totals[3]"><xsl:call-template name="directions"/></xsl:if>
    </div>
    <xsl:call-template name="bars">
      <xsl:with-param name="items" select="$rows"/>
      <xsl:with-param name="measure">
        <xsl:value-of select="concat(' ', $sorted, ' ')"/>
        <xsl:if test="not($sorted)">AMOUNT IN_AMOUNT OUT_AMOUNT </xsl:if>
      </xsl:with-param>
    </xsl:call-template>
  </xsl:template>

  <xsl:template match="ADDRESS" mode="bar-label"><xsl:apply-templates select="*[1]" mode="text"/></xsl:template>

  <xsl:template match="*" mode="colour">
    <xsl:choose>
      <xsl:when test="starts-with(name(), 'OUT_') or $totals[1][self::TOT_OUT_SIZE]">out</xsl:when>
      <xsl:otherwise>in</xsl:otherwise>
    </xsl:choose>
  </xsl:template>
</xsl:stylesheet>
