<?xml version="1.0" encoding="utf-8"?>
<!-- Mail by user, as a page. -->
<xsl:stylesheet version="1.0" xmlns:xsl="http://www.w3.org/1999/XSL/Transform">
  <xsl:import href="shared_traffic.xsl"/>

  <xsl:variable name="title">Mail by user</xsl:variable>
  <xsl:variable name="subtitle">What each user received and sent</xsl:variable>
</xsl:stylesheet>
