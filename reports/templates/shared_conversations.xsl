<?xml version="1.0" encoding="utf-8"?>
<!-- The page of a report on conversations: below each mailbox, its threads are folded away. -->
<xsl:stylesheet version="1.0" xmlns:xsl="http://www.w3.org/1999/XSL/Transform">
  <xsl:import href="shared_traffic.xsl"/>

  <!-- Conversations come apart from the page, some at a time. There, THREADS has their number and keeps their place. -->
  <xsl:template match="/">
    <xsl:apply-templates select="ROW/ADDRESS/THREAD"/>
    <xsl:if test="not(ROW)"><xsl:apply-imports/></xsl:if>
  </xsl:template>

  <xsl:template match="ADDRESS" mode="row">
    <xsl:param name="number"/>
    <tr ID="{$number}">
      <td><xsl:apply-templates select="*[1]" mode="text"/></td>
      <xsl:apply-templates select="*[@Limit]" mode="cell"/>
    </tr>
    <tr class="threads">
      <td colspan="{count($labels)}">
        <details>
          <summary>
            <xsl:call-template name="counted">
              <xsl:with-param name="value" select="count(THREAD) + sum(THREADS/@Count)"/>
              <xsl:with-param name="noun" select="'conversation'"/>
            </xsl:call-template>
          </summary>
          <xsl:apply-templates select="THREAD"/>
          <xsl:value-of select="THREADS"/>
        </details>
      </td>
    </tr>
  </xsl:template>

  <xsl:template match="THREAD">
    <details class="thread">
      <summary>
        <bdi><xsl:apply-templates select="SUBJECT" mode="text"/></bdi>
        <xsl:text> </xsl:text>
        <small>
          <xsl:call-template name="counted">
            <xsl:with-param name="value" select="NO_IN_THREAD"/>
            <xsl:with-param name="noun" select="'mail'"/>
          </xsl:call-template>
          <xsl:value-of select="concat(', ', FORMATTED_THREAD_SIZE)"/>
        </small>
      </summary>
      <xsl:apply-templates select="ITEM">
        <xsl:sort select="I_DATE" data-type="number"/>
      </xsl:apply-templates>
    </details>
    <xsl:text>&#10;</xsl:text>
  </xsl:template>

  <xsl:template match="ITEM">
    <div>
      <span>
        <xsl:choose>
          <xsl:when test="I_FROM or I_IN = 1">from </xsl:when>
          <xsl:otherwise>to </xsl:otherwise>
        </xsl:choose>
      </span>
      <bdi><xsl:apply-templates select="I_REMOTE | I_FROM | I_TO" mode="text"/></bdi>
      <time><xsl:value-of select="I_FORMATTED_DATE"/></time>
      <span><xsl:value-of select="I_FORMATTED_SIZE"/></span>
    </div>
  </xsl:template>
</xsl:stylesheet>
