<?xml version="1.0" encoding="utf-8"?>
<!-- Spam by day, as a page. -->
<xsl:stylesheet version="1.0" xmlns:xsl="http://www.w3.org/1999/XSL/Transform">
  <xsl:import href="shared_page.xsl"/>
  <xsl:import href="shared_charts.xsl"/>

  <xsl:variable name="title">Spam by day</xsl:variable>
  <xsl:variable name="subtitle">How much mail came, and which filter caught what</xsl:variable>
  <xsl:variable name="row-noun" select="'day'"/>
  <xsl:variable name="table-class" select="'many'"/>

  <xsl:variable name="filter-totals" select="$totals[not(self::TOT_TP or self::TOT_TS or self::TOT_SP)]"/>
  <xsl:variable name="hidden" select="string($idle-filters)"/>
  <xsl:variable name="idle-filters">
    <xsl:for-each select="$filter-totals[. = 0]"><xsl:value-of select="concat(' ', substring(name(), 5), ' ')"/></xsl:for-each>
  </xsl:variable>

  <xsl:template name="figures">
    <xsl:for-each select="*/TOTALS/*[self::TOT_TP or self::TOT_TS or self::TOT_SP]">
      <xsl:call-template name="total-figure">
        <xsl:with-param name="column" select="count(preceding-sibling::*) + 1"/>
      </xsl:call-template>
    </xsl:for-each>
    <xsl:for-each select="$filter-totals[. > 0 and not(self::TOT_FIRSTSENDER)]">
      <xsl:sort data-type="number" order="descending"/>
      <xsl:if test="position() = 1">
        <xsl:call-template name="figure">
          <xsl:with-param name="label">Caught the most</xsl:with-param>
          <xsl:with-param name="value" select="$labels[count(current()/preceding-sibling::*) + 2]"/>
        </xsl:call-template>
      </xsl:if>
    </xsl:for-each>
  </xsl:template>

  <xsl:template name="chart">
    <div class="heading">
      <h2>Mails a day</h2>
      <p class="legend">
        <span><i class="spam"/>Spam</span>
        <span><i class="all"/>Other mail</span>
      </p>
    </div>
    <xsl:call-template name="columns">
      <xsl:with-param name="whole" select="' TOTAL '"/>
      <xsl:with-param name="whole-colour" select="'all'"/>
      <xsl:with-param name="part" select="'SPAM'"/>
      <xsl:with-param name="part-colour" select="'spam'"/>
    </xsl:call-template>
  </xsl:template>

  <xsl:template match="DAY" mode="tip">
    <xsl:value-of select="concat(TOTAL, ' processed, ', SPAM, ' spam')"/>
  </xsl:template>
</xsl:stylesheet>
