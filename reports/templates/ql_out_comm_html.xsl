<?xml version="1.0" encoding="utf-8"?>
<!-- Sent conversations, as a page. -->
<xsl:stylesheet version="1.0" xmlns:xsl="http://www.w3.org/1999/XSL/Transform">
  <xsl:import href="shared_conversations.xsl"/>

  <xsl:variable name="title">Sent conversations</xsl:variable>
  <xsl:variable name="subtitle">What each user sent, by subject</xsl:variable>
</xsl:stylesheet>
