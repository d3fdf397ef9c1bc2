<?xml version="1.0" encoding="utf-8"?>
<!-- The rows of a report in the order that was asked for. Each is written by the templates of the mode "row". -->
<xsl:stylesheet version="1.0" xmlns:xsl="http://www.w3.org/1999/XSL/Transform">
  <xsl:import href="shared_text.xsl"/>

  <xsl:param name="sortby"/>
  <xsl:param name="ListnRecords" select="4294967290"/>

  <xsl:variable name="rows" select="/*/*[self::DAY or self::ADDRESS or self::PLUG_IN]"/>
  <xsl:variable name="shown" select="count($rows[position() &lt;= $ListnRecords])"/>

  <!-- The columns with numbers. The labels behind the first and the totals stand in the same order. -->
  <xsl:variable name="columns" select="$rows[1]/*[@Limit]"/>
  <xsl:variable name="labels" select="/*/HEADERS/HEADER"/>
  <xsl:variable name="totals" select="/*/TOTALS/*[not(contains(name(), 'FORMATTED'))]"/>

  <!-- The element by which the rows are sorted; empty where they keep the order of the document. -->
  <xsl:variable name="sorted" select="string($sort-element)"/>
  <xsl:variable name="sort-element">
    <xsl:variable name="key" select="translate($sortby, 'abcdefghijklmnopqrstuvwxyz', 'ABCDEFGHIJKLMNOPQRSTUVWXYZ')"/>
    <xsl:choose>
      <xsl:when test="/RULES or $key = 'TP'">TOTAL</xsl:when>
      <xsl:when test="$key = 'TS'">SPAM</xsl:when>
      <xsl:when test="$key = 'PERCENT'">PRCNT</xsl:when>
      <xsl:otherwise>
        <xsl:value-of select="name($columns[name() = $key or name() = substring-after($key, '_')])"/>
      </xsl:otherwise>
    </xsl:choose>
  </xsl:variable>

  <xsl:template name="rows">
    <xsl:for-each select="$rows">
      <xsl:sort select="*[name() = $sorted]" data-type="number" order="descending"/>
      <xsl:if test="position() &lt;= $shown">
        <xsl:apply-templates select="." mode="row">
          <xsl:with-param name="number" select="position()"/>
        </xsl:apply-templates>
      </xsl:if>
    </xsl:for-each>
  </xsl:template>
</xsl:stylesheet>
