<?xml version="1.0" encoding="utf-8"?>
<!-- The two kinds of chart: columns over time, and the bars of a ranking. -->
<xsl:stylesheet version="1.0" xmlns:xsl="http://www.w3.org/1999/XSL/Transform">
  <!-- A column for each day. The elements that `whole` names between blanks add up to its height; in front of it
       stands the element `part`. The mode "tip" says what the pointer shows. -->
  <xsl:template name="columns">
    <xsl:param name="whole"/>
    <xsl:param name="whole-colour"/>
    <xsl:param name="part"/>
    <xsl:param name="part-colour"/>
    <xsl:variable name="first" select="number($rows[1]/DATE/@Day)"/>
    <xsl:variable name="span" select="$rows[last()]/DATE/@Day - $first + 1"/>
    <xsl:variable name="half">
      <xsl:call-template name="half-scale">
        <xsl:with-param name="whole" select="$whole"/>
        <xsl:with-param name="part" select="$part"/>
      </xsl:call-template>
    </xsl:variable>
    <!-- Narrow columns touch, or they would fade. -->
    <xsl:variable name="gap" select="number($span &lt;= 100)"/>
    <div class="columns">
      <div class="scale">
        <span><xsl:value-of select="format-number(2 * $half, '#,##0')"/></span>
        <span><xsl:value-of select="format-number($half, '#,##0')"/></span>
        <span>0</span>
      </div>
      <div class="plot">
        <div class="days" style="max-width: {$span * 96}px">
          <svg viewBox="0 0 {$span * 10} 1000" preserveAspectRatio="none" shape-rendering="crispEdges" role="img"
               aria-label="A column for each day; the table has the numbers">
            <xsl:if test="$span > 200"><xsl:attribute name="class">dense</xsl:attribute></xsl:if>
            <xsl:for-each select="$rows">
              <xsl:variable name="x" select="(DATE/@Day - $first) * 10 + $gap"/>
              <xsl:variable name="back" select="ceiling(sum(*[contains($whole, concat(' ', name(), ' '))]) * 500 div $half)"/>
              <xsl:variable name="front" select="ceiling(*[name() = $part] * 500 div $half)"/>
              <g>
                <title><xsl:value-of select="DATE"/>: <xsl:apply-templates select="." mode="tip"/></title>
                <rect class="{$whole-colour}" x="{$x}" y="{1000 - $back}" width="{10 - 2 * $gap}" height="{$back}"/>
                <rect class="{$part-colour}" x="{$x}" y="{1000 - $front}" width="{10 - 2 * $gap}" height="{$front}"/>
              </g>
            </xsl:for-each>
          </svg>
          <xsl:call-template name="dates">
            <xsl:with-param name="first" select="$first"/>
            <xsl:with-param name="span" select="$span"/>
          </xsl:call-template>
        </div>
      </div>
    </div>
  </xsl:template>

  <!-- A round number, twice which no column exceeds. -->
  <xsl:template name="half-scale">
    <xsl:param name="whole"/>
    <xsl:param name="part"/>
    <!-- Each DATE stands for the whole column of its day. -->
    <xsl:variable name="tallest">
      <xsl:for-each select="$rows/*[name() = $part or position() = 1]">
        <xsl:sort data-type="number" order="descending"
                  select="sum(self::*[@Limit]) + sum(self::DATE/../*[contains($whole, concat(' ', name(), ' '))])"/>
        <xsl:if test="position() = 1">
          <xsl:value-of select="sum(self::*[@Limit]) + sum(self::DATE/../*[contains($whole, concat(' ', name(), ' '))])"/>
        </xsl:if>
      </xsl:for-each>
    </xsl:variable>
    <xsl:variable name="half" select="ceiling($tallest div 2) + ($tallest = 0)"/>
    <xsl:variable name="digits" select="string-length(format-number($half, '0'))"/>
    <xsl:variable name="step" select="ceiling(substring('1000000000000', 1, $digits) div 5)"/>
    <xsl:value-of select="ceiling($half div $step) * $step"/>
  </xsl:template>

  <!-- At most eight, at even distances; a narrow window shows every second. -->
  <xsl:template name="dates">
    <xsl:param name="first"/>
    <xsl:param name="span"/>
    <xsl:variable name="step" select="ceiling($span div 8)"/>
    <xsl:for-each select="$rows/DATE[(@Day - $first) mod $step = 0]">
      <span style="left: {format-number((@Day - $first + 0.5) div $span, '0.##%')}">
        <xsl:if test="$span > 4 and (@Day - $first) mod (2 * $step) != 0">
          <xsl:attribute name="class">minor</xsl:attribute>
        </xsl:if>
        <xsl:value-of select="."/>
      </span>
    </xsl:for-each>
  </xsl:template>

  <!-- The ten largest of `items`, measured by the elements that `measure` names between blanks. The modes "bar-label"
       and "colour" give the name of an item, and the class of such an element. -->
  <xsl:template name="bars">
    <xsl:param name="items"/>
    <xsl:param name="measure"/>
    <xsl:variable name="largest">
      <xsl:for-each select="$items">
        <xsl:sort select="sum(*[@Limit][contains($measure, concat(' ', name(), ' '))])" data-type="number" order="descending"/>
        <xsl:if test="position() = 1">
          <xsl:value-of select="format-number(sum(*[@Limit][contains($measure, concat(' ', name(), ' '))]), '0')"/>
        </xsl:if>
      </xsl:for-each>
    </xsl:variable>
    <div class="bars">
      <xsl:for-each select="$items">
        <xsl:sort select="sum(*[@Limit][contains($measure, concat(' ', name(), ' '))])" data-type="number" order="descending"/>
        <xsl:if test="position() &lt;= 10">
          <xsl:variable name="parts" select="*[@Limit][contains($measure, concat(' ', name(), ' '))]"/>
          <span><xsl:apply-templates select="." mode="bar-label"/></span>
          <div>
            <xsl:for-each select="$parts[. > 0]">
              <i style="width: {format-number(. div $largest, '0.##%')}; min-width: 2px">
                <xsl:attribute name="class"><xsl:apply-templates select="." mode="colour"/></xsl:attribute>
              </i>
            </xsl:for-each>
          </div>
          <b>
            <xsl:choose>
              <xsl:when test="$parts[2]"><xsl:value-of select="format-number(sum($parts), '#,##0')"/></xsl:when>
              <xsl:otherwise><xsl:apply-templates select="$parts" mode="value"/></xsl:otherwise>
            </xsl:choose>
          </b>
        </xsl:if>
      </xsl:for-each>
    </div>
  </xsl:template>
</xsl:stylesheet>
