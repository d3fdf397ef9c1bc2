<?xml version="1.0" encoding="utf-8"?>
<!-- A report as a page: heading, figures, chart and table. Who imports it has the variables "title" and "subtitle",
     and the templates "figures" and "chart".

     Paging needs the number of rows as the first comment, the attribute ID first in each row, and the comment behind
     the rows. So that nobody can forge these, text from a mail never goes into an attribute. -->
<xsl:stylesheet version="1.0" xmlns:xsl="http://www.w3.org/1999/XSL/Transform">
  <xsl:import href="shared_rows.xsl"/>
  <xsl:import href="shared_style.xsl"/>
  <xsl:output method="html" encoding="utf-8" doctype-system="about:legacy-compat" indent="no"/>

  <!-- What a row is; the table's class; and the columns that are left out, each between blanks. -->
  <xsl:variable name="row-noun" select="'user'"/>
  <xsl:variable name="table-class" select="'stacked'"/>
  <xsl:variable name="hidden" select="''"/>

  <xsl:variable name="period">
    <xsl:for-each select="/*/DATE_RANGE">
      <xsl:if test="not(END)">Since </xsl:if>
      <xsl:value-of select="START"/>
      <xsl:if test="END != START"> to <xsl:value-of select="END"/></xsl:if>
    </xsl:for-each>
    <xsl:if test="not(/*/DATE_RANGE)">All records</xsl:if>
  </xsl:variable>

  <xsl:template match="/">
    <html lang="en">
      <head>
        <xsl:comment><xsl:value-of select="$shown"/></xsl:comment>
        <meta name="viewport" content="width=device-width, initial-scale=1"/>
        <title><xsl:value-of select="concat($title, ', ', $period)"/></title>
        <xsl:call-template name="style"/>
      </head>
      <body>
        <header>
          <div class="product"><xsl:value-of select="*/BRAND_DATA/PRODUCT"/></div>
          <h1><xsl:value-of select="$title"/></h1>
          <p><b><xsl:value-of select="$period"/></b> · <xsl:value-of select="$subtitle"/></p>
        </header>
        <main>
          <div class="figures"><xsl:call-template name="figures"/></div>
          <xsl:if test="$rows">
            <section><xsl:call-template name="chart"/></section>
            <section><xsl:call-template name="table"/></section>
          </xsl:if>
          <xsl:if test="not($rows)">
            <section><p class="empty">This report has no rows: there was mail, but none of a user whom it lists.</p></section>
          </xsl:if>
        </main>
        <footer><xsl:value-of select="*/BRAND_DATA/COPYRIGHT"/></footer>
      </body>
    </html>
  </xsl:template>

  <xsl:template name="figure">
    <xsl:param name="label"/>
    <xsl:param name="value"/>
    <div class="figure"><xsl:value-of select="$label"/><b><xsl:value-of select="$value"/></b></div>
  </xsl:template>

  <!-- The figure of a column's total. -->
  <xsl:template name="total-figure">
    <xsl:param name="column"/>
    <xsl:call-template name="figure">
      <xsl:with-param name="label" select="$labels[$column + 1]"/>
      <xsl:with-param name="value"><xsl:apply-templates select="$totals[$column]" mode="value"/></xsl:with-param>
    </xsl:call-template>
  </xsl:template>

  <xsl:template name="table">
    <div class="heading">
      <h2>
        <xsl:if test="$shown &lt; count($rows)">The first <xsl:value-of select="format-number($shown, '#,##0')"/> of </xsl:if>
        <xsl:call-template name="counted">
          <xsl:with-param name="value" select="count($rows)"/>
          <xsl:with-param name="noun" select="$row-noun"/>
        </xsl:call-template>
      </h2>
      <p>Sorted by <b><xsl:call-template name="sort-label"/></b><xsl:if test="$sorted">, largest first</xsl:if></p>
      <xsl:apply-templates select="*/LIMIT[@Level > 0]"/>
    </div>
    <div class="sheet">
      <table class="{$table-class}">
        <thead><xsl:call-template name="head"/></thead>
        <tbody><xsl:call-template name="rows"/><xsl:comment>Footer</xsl:comment></tbody>
      </table>
    </div>
  </xsl:template>

  <xsl:template name="sort-label">
    <xsl:value-of select="$labels[count($columns[name() = $sorted or following-sibling::*[name() = $sorted]]) + 1]"/>
  </xsl:template>

  <xsl:template match="LIMIT">
    <p class="limit">
      <mark>Marked</mark>
      <xsl:value-of select="concat(' ', @On, ' above ')"/>
      <xsl:choose>
        <xsl:when test="@DisplayLevel != @Level"><xsl:value-of select="@DisplayLevel"/></xsl:when>
        <xsl:otherwise><xsl:value-of select="format-number(@Level, '#,##0')"/></xsl:otherwise>
      </xsl:choose>
    </p>
  </xsl:template>

  <!-- The totals stand in the head, so that every page has them. -->
  <xsl:template name="head">
    <tr>
      <th>
        <xsl:if test="not($sorted)"><xsl:attribute name="aria-sort">ascending</xsl:attribute></xsl:if>
        <xsl:value-of select="$labels[1]"/>
      </th>
      <xsl:for-each select="$columns">
        <xsl:variable name="column" select="position()"/>
        <xsl:if test="not(contains($hidden, concat(' ', name(), ' ')))">
          <th>
            <xsl:if test="name() = $sorted"><xsl:attribute name="aria-sort">descending</xsl:attribute></xsl:if>
            <xsl:value-of select="$labels[$column + 1]"/>
          </th>
        </xsl:if>
      </xsl:for-each>
    </tr>
    <tr class="total">
      <td>Total</td>
      <xsl:apply-templates select="$totals[not(contains($hidden, concat(' ', substring(name(), 5), ' ')))]" mode="cell"/>
    </tr>
  </xsl:template>

  <xsl:template match="*" mode="row">
    <xsl:param name="number"/>
    <tr ID="{$number}">
      <td><xsl:apply-templates select="*[1]" mode="text"/></td>
      <xsl:apply-templates select="*[@Limit][not(contains($hidden, concat(' ', name(), ' ')))]" mode="cell"/>
    </tr>
    <xsl:text>&#10;</xsl:text>
  </xsl:template>

  <xsl:template match="*" mode="cell">
    <td>
      <xsl:if test=". = 0"><xsl:attribute name="class">zero</xsl:attribute></xsl:if>
      <xsl:choose>
        <xsl:when test="@Limit = 1"><mark><xsl:apply-templates select="." mode="value"/></mark></xsl:when>
        <xsl:otherwise><xsl:apply-templates select="." mode="value"/></xsl:otherwise>
      </xsl:choose>
    </td>
  </xsl:template>

  <xsl:template match="*" mode="value"><xsl:call-template name="number"/></xsl:template>
  <xsl:template match="PRCNT | TOT_SP" mode="value"><xsl:value-of select="."/>%</xsl:template>
  <xsl:template match="SIZE" mode="value"><xsl:value-of select="../FORMATTED_SIZE[1]"/></xsl:template>
  <xsl:template match="IN_SIZE" mode="value"><xsl:value-of select="../IN_FORMATTED_SIZE[1]"/></xsl:template>
  <xsl:template match="OUT_SIZE" mode="value"><xsl:value-of select="../OUT_FORMATTED_SIZE[1]"/></xsl:template>
  <xsl:template match="TOT_IN_SIZE" mode="value"><xsl:value-of select="../TOT_FORMATTED_IN_SIZE"/></xsl:template>
  <xsl:template match="TOT_OUT_SIZE" mode="value"><xsl:value-of select="../TOT_FORMATTED_OUT_SIZE"/></xsl:template>
</xsl:stylesheet>
