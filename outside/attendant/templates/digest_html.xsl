<?xml version="1.0" encoding="utf-8"?>
<!-- A digest as HTML. Mail programs know little of style sheets, so it is made of tables that carry their own style.
     Text from a mail never goes into an attribute or a link. -->
<xsl:stylesheet version="1.0" xmlns:xsl="http://www.w3.org/1999/XSL/Transform">
  <xsl:import href="shared_digest.xsl"/>
  <xsl:output method="html" encoding="utf-8" doctype-system="about:legacy-compat" indent="no"/>

  <xsl:variable name="soft" select="'color:#5a6778;font-size:13px;'"/>
  <xsl:variable name="wrapping" select="'overflow-wrap:anywhere;word-break:break-word;'"/>
  <xsl:variable name="heading" select="'margin:26px 0 8px;font-size:16px'"/>

  <xsl:template match="/">
    <html lang="en">
      <head>
        <meta name="viewport" content="width=device-width, initial-scale=1"/>
        <title>Spam digest</title>
      </head>
      <body style="margin:0;padding:16px 10px;background:#eef1f5">
        <div style="max-width:620px;margin:0 auto;color:#1b2533;font:15px/1.45 system-ui,'Segoe UI',Roboto,sans-serif">
          <div style="padding:22px 20px;border:1px solid #e1e6ed;border-radius:10px;background:#ffffff">
            <div style="color:#2f6fc4;font-size:12px;font-weight:bold;letter-spacing:.08em">QUILLON</div>
            <h1 style="margin:2px 0 4px;font-size:24px">Spam digest</h1>
            <div style="font-weight:600;{$wrapping}"><xsl:value-of select="$whose"/></div>
            <div style="{$soft}"><xsl:value-of select="$period"/></div>
            <xsl:apply-templates select="$digest/TOTALS[$totals = 'yes']"/>
            <xsl:apply-templates select="$digest/FILTERS"/>
            <xsl:apply-templates select="$digest/SPAMLIST"/>
          </div>
          <p style="margin:12px 20px;{$soft}"><xsl:value-of select="$advice"/></p>
        </div>
      </body>
    </html>
  </xsl:template>

  <xsl:template name="figure">
    <xsl:param name="label" select="$digest/HEADERS/*[name() = name(current())]"/>
    <xsl:param name="value" select="format-number(., '#,##0')"/>
    <td width="33%" valign="bottom" style="padding:12px 0 12px 14px">
      <div style="{$soft}"><xsl:value-of select="$label"/></div>
      <div style="font-size:22px;font-weight:bold"><xsl:value-of select="$value"/></div>
    </td>
  </xsl:template>

  <xsl:template match="TOTALS">
    <table width="100%" cellspacing="0" role="presentation" style="margin-top:18px;border-radius:8px;background:#f4f6f9">
      <tr>
        <xsl:for-each select="PROCESSED | SPAM"><xsl:call-template name="figure"/></xsl:for-each>
        <xsl:call-template name="figure">
          <xsl:with-param name="label">Spam share</xsl:with-param>
          <xsl:with-param name="value" select="concat(format-number(SPAMPRCNT, '0.#'), '%')"/>
        </xsl:call-template>
      </tr>
    </table>
  </xsl:template>

  <xsl:template match="FILTERS">
    <h2 style="{$heading}">What the filters caught</h2>
    <xsl:if test="not($filters)"><div style="{$soft}">Nothing.</div></xsl:if>
    <xsl:variable name="most" select="$filters[not($filters > .)][1]"/>
    <table width="100%" cellspacing="0" style="font-size:14px">
      <xsl:for-each select="$filters">
        <xsl:sort data-type="number" order="descending"/>
        <tr>
          <td style="padding:4px 12px 4px 0;white-space:nowrap"><xsl:apply-templates select="." mode="label"/></td>
          <td width="100%">
            <div style="width:{ceiling(100 * . div $most)}%;height:12px;border-radius:3px;background:#cf4437"/>
          </td>
          <td align="right" style="padding:4px 0 4px 12px;font-weight:600"><xsl:call-template name="number"/></td>
        </tr>
      </xsl:for-each>
    </table>
  </xsl:template>

  <xsl:template match="SPAMLIST">
    <h2 style="{$heading}">Your spam, newest first</h2>
    <div style="font-size:14px;{$wrapping}">
      <xsl:for-each select="$newest">
        <xsl:sort select="position()" data-type="number" order="descending"/>
        <div style="padding:8px 0;border-top:1px solid #e1e6ed">
          <div><xsl:apply-templates select="SUBJECT" mode="text"/></div>
          <div style="{$soft}">
            <span style="white-space:nowrap"><xsl:value-of select="@date"/></span>
            <xsl:value-of select="concat(' · ', @outcome, ' · ')"/>
            <xsl:apply-templates select="SENDER" mode="text"/>
          </div>
        </div>
        <xsl:text>&#10;</xsl:text>
      </xsl:for-each>
    </div>
    <xsl:if test="$older > 0"><p style="margin:8px 0 0;font-weight:600"><xsl:value-of select="$left-out"/></p></xsl:if>
  </xsl:template>
</xsl:stylesheet>
