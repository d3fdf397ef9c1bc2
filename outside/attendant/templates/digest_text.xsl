<?xml version="1.0" encoding="utf-8"?>
<!-- A digest as plain text. -->
<xsl:stylesheet version="1.0" xmlns:xsl="http://www.w3.org/1999/XSL/Transform">
  <xsl:import href="shared_digest.xsl"/>
  <xsl:output method="text" encoding="utf-8"/>

  <xsl:template match="/">
    <xsl:value-of select="concat('Spam digest&#10;', $whose, '&#10;', $period, '&#10;')"/>
    <xsl:apply-templates select="$digest/TOTALS[$totals = 'yes']"/>
    <xsl:apply-templates select="$digest/FILTERS"/>
    <xsl:apply-templates select="$digest/SPAMLIST"/>
    <xsl:value-of select="concat('&#10;', $advice, '&#10;')"/>
  </xsl:template>

  <xsl:template name="line">
    <xsl:param name="label"/>
    <xsl:param name="value" select="format-number(., '#,##0')"/>
    <xsl:variable name="blanks" select="'                                        '"/>
    <xsl:value-of select="concat('  ', $label, ' ', substring($blanks, string-length(concat($label, $value)) + 8), $value, '&#10;')"/>
  </xsl:template>

  <xsl:template match="TOTALS">
    <xsl:text>&#10;Totals&#10;</xsl:text>
    <xsl:for-each select="PROCESSED | SPAM">
      <xsl:call-template name="line">
        <xsl:with-param name="label" select="$digest/HEADERS/*[name() = name(current())]"/>
      </xsl:call-template>
    </xsl:for-each>
    <xsl:call-template name="line">
      <xsl:with-param name="label">Spam percentage</xsl:with-param>
      <xsl:with-param name="value" select="concat(format-number(SPAMPRCNT, '0.#'), '%')"/>
    </xsl:call-template>
  </xsl:template>

  <xsl:template match="FILTERS">
    <xsl:text>&#10;What the filters caught&#10;</xsl:text>
    <xsl:if test="not($filters)"><xsl:text>  Nothing.&#10;</xsl:text></xsl:if>
    <xsl:for-each select="$filters">
      <xsl:sort data-type="number" order="descending"/>
      <xsl:call-template name="line">
        <xsl:with-param name="label"><xsl:apply-templates select="." mode="label"/></xsl:with-param>
      </xsl:call-template>
    </xsl:for-each>
  </xsl:template>

  <!-- A line break in a subject would let its writer add lines of his own. -->
  <xsl:template match="SPAMLIST">
    <xsl:text>&#10;Your spam, newest first&#10;</xsl:text>
    <xsl:for-each select="$newest">
      <xsl:sort select="position()" data-type="number" order="descending"/>
      <xsl:variable name="sender"><xsl:apply-templates select="SENDER" mode="text"/></xsl:variable>
      <xsl:variable name="subject"><xsl:apply-templates select="SUBJECT" mode="text"/></xsl:variable>
      <xsl:value-of select="concat('&#10;  ', @date, ', ', @outcome, '&#10;  From:    ', normalize-space($sender),
                                   '&#10;  Subject: ', normalize-space($subject), '&#10;')"/>
    </xsl:for-each>
    <xsl:if test="$older > 0"><xsl:value-of select="concat('&#10;', $left-out, '&#10;')"/></xsl:if>
  </xsl:template>
</xsl:stylesheet>
