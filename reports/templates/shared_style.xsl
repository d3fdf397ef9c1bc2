<?xml version="1.0" encoding="utf-8"?>
<!-- The look of the reports. -->
<xsl:stylesheet version="1.0" xmlns:xsl="http://www.w3.org/1999/XSL/Transform">
  <xsl:template name="style">
    <style><![CDATA[
:root { --ink: #1b2533; --soft: #5a6778; --line: #e1e6ed; --tint: #f4f6f9; --in: #2f6fc4; --out: #e0992a;
        --all: #b7c7dc; --spam: #cf4437; }
* { box-sizing: border-box; }
body { margin: 0; background: #eef1f5; color: var(--ink); font: 15px/1.45 system-ui, "Segoe UI", Roboto, sans-serif;
       font-variant-numeric: tabular-nums; -webkit-print-color-adjust: exact; print-color-adjust: exact; }
header, main, footer { max-width: 1240px; margin: 0 auto; padding: 0 24px; }
header { padding-top: 28px; padding-bottom: 18px; }
footer { padding-bottom: 28px; color: var(--soft); font-size: 13px; }
h1 { margin: 2px 0 4px; font-size: 28px; line-height: 1.2; letter-spacing: -.01em; }
h2 { margin: 0; font-size: 16px; }
p { margin: 0; color: var(--soft); }
p b { color: var(--ink); font-weight: 600; }
.product { color: var(--in); font-size: 12px; font-weight: 700; letter-spacing: .08em; text-transform: uppercase; }
section, .figure { background: #fff; border: 1px solid var(--line); border-radius: 10px; }
section { position: relative; margin-bottom: 16px; }
.heading { display: flex; flex-wrap: wrap; gap: 4px 20px; justify-content: space-between; align-items: baseline;
           padding: 16px 20px 12px; }
.heading p { font-size: 13px; }
.heading .limit { flex-basis: 100%; }
.empty { padding: 48px 20px; text-align: center; }

.figures { display: grid; grid-template-columns: repeat(auto-fit, minmax(150px, 1fr)); gap: 16px; margin-bottom: 16px; }
.figure { padding: 14px 20px; color: var(--soft); font-size: 13px; }
.figure b { display: block; color: var(--ink); font-size: 28px; font-weight: 650; line-height: 1.25; }

.in { background: var(--in); fill: var(--in); }
.out { background: var(--out); fill: var(--out); }
.all { background: var(--all); fill: var(--all); }
.spam { background: var(--spam); fill: var(--spam); }
.legend span { margin-right: 14px; white-space: nowrap; }
.legend span:last-child { margin-right: 0; }
.legend i { display: inline-block; width: 10px; height: 10px; margin-right: 6px; border-radius: 2px; }

.columns { display: flex; gap: 10px; padding: 14px 36px 38px 20px; color: var(--soft); font-size: 12px; }
.scale { display: flex; flex-direction: column; justify-content: space-between; min-width: 22px; margin: -8px 0;
         line-height: 16px; text-align: right; }
.plot { flex: 1; min-width: 0; height: 220px; border-top: 1px solid var(--line); border-bottom: 1px solid #9aa7b8;
        background: linear-gradient(var(--line), var(--line)) center / 100% 1px no-repeat; }
.days { position: relative; height: 100%; margin: 0 auto; }
.days svg { display: block; width: 100%; height: 100%; }
.days span { position: absolute; top: 100%; margin-top: 7px; transform: translateX(-50%); white-space: nowrap; }

.bars { display: grid; grid-template-columns: fit-content(40%) 1fr auto; gap: 8px 14px; align-items: center;
        padding: 4px 20px 20px; font-size: 14px; }
.bars span { overflow-wrap: anywhere; }
.bars b { font-weight: 600; text-align: right; white-space: nowrap; }
.bars div { display: flex; height: 16px; overflow: hidden; border-radius: 3px; background: var(--tint); }

.sheet { overflow-x: auto; border-radius: 0 0 10px 10px; }
table { width: 100%; border-collapse: collapse; font-size: 14px; }
th, td { padding: 8px 12px; border-top: 1px solid var(--line); text-align: right; vertical-align: top; }
td { white-space: nowrap; }
tr > :first-child { padding-left: 20px; text-align: left; white-space: normal; overflow-wrap: anywhere; }
tr > :last-child { padding-right: 20px; }
th { color: var(--soft); font-size: 12px; font-weight: 600; vertical-align: bottom; }
th[aria-sort] { color: var(--ink); }
th[aria-sort=ascending]::after { content: "\a0\2191"; }
th[aria-sort=descending]::after { content: "\a0\2193"; }
.total td, .filter td { background: var(--tint); font-weight: 650; }
.zero, .filter.zero td { color: #78849a; font-weight: 400; }
.rule td:first-child { padding-left: 40px; }
mark { margin: -1px -6px; padding: 1px 6px; border-radius: 4px; background: #ffe9c7; color: #7a3a00; font-weight: 700;
       white-space: nowrap; }
mark::before { content: "\25b2\a0"; font-size: 10px; vertical-align: 1px; }
p mark { margin: 0; }
.many { font-size: 13px; }
.many th, .many td { padding-left: 6px; padding-right: 6px; }
.many th { width: 6%; font-size: 11px; }
.many tr > :first-child:not(.normal) { position: sticky; left: 0; padding-left: 20px; background: #fff;
                                       white-space: nowrap; }
.many tr > :last-child { padding-right: 20px; }
.many tr.total > :first-child:not(.normal) { background: var(--tint); }

.threads > td { padding-top: 0; border-top: 0; }
summary { cursor: pointer; }
.threads > td > details > summary { color: var(--in); font-size: 13px; }
.thread { margin: 6px 0 0 3px; padding-left: 14px; border-left: 2px solid var(--line); }
.thread summary { margin-left: 15px; list-style-position: outside; }
.thread small { margin-left: 8px; color: var(--soft); font-size: 12px; white-space: nowrap; }
.thread div { display: grid; grid-template-columns: 36px 1fr auto 110px; gap: 0 12px; padding: 2px 0 2px 15px;
              color: var(--soft); font-size: 13px; }
.thread div bdi { color: var(--ink); text-align: left; }
.thread div > :last-child { text-align: right; }

/* The links between pages come as a row of five columns, whatever the table has: they are taken out of its grid. */
tbody > tr:not([id]):not([class]) { height: 52px; }
table tr > td.normal { position: absolute; right: 0; bottom: 0; left: 0; display: flex; gap: 4px 12px; align-items: center;
                       justify-content: center; height: 52px; padding: 0 8px; border-radius: 0 0 10px 10px;
                       color: var(--soft); font-size: 14px; text-align: center; }
.normal a { padding: 5px 12px; border: 1px solid var(--line); border-radius: 6px; color: var(--in);
            text-decoration: none; }
.normal a:hover { background: var(--tint); }

@media (max-width: 900px) { .days .minor { display: none; } }
@media (max-width: 640px) {
  header, main, footer { padding-left: 12px; padding-right: 12px; }
  h1 { font-size: 23px; }
  .figures { gap: 10px; }
  .figure, .heading { padding-left: 14px; padding-right: 14px; }
  .figure b { font-size: 18px; }
  .figure:nth-child(3):last-child { grid-column: 1 / -1; }
  .columns { padding-right: 30px; padding-left: 12px; font-size: 11px; }
  .plot { height: 160px; }
  .days .dense rect { width: 15px; } /* or a day could fall between two pixels */
  .bars { grid-template-columns: 1fr auto; grid-auto-flow: dense; gap: 2px 12px; padding: 0 14px 10px; }
  .bars div { grid-column: 1 / -1; height: 10px; margin-bottom: 8px; }
  /* The numbers go below the address, which needs the whole width. */
  .stacked, .stacked thead, .stacked tbody { display: block; font-size: 12px; }
  .stacked tr { display: grid; grid-template-columns: 32% 18% 31% 19%; border-top: 1px solid var(--line); }
  .stacked.two tr { grid-template-columns: 1fr 1fr; }
  .stacked th, .stacked td { padding: 0 0 8px 4px; border: 0; }
  .stacked th { font-size: 11px; }
  .stacked tr > :first-child { grid-column: 1 / -1; padding: 8px 14px 2px; }
  .stacked tr > :last-child { padding-right: 14px; }
  .stacked mark { margin: 0; padding: 1px 2px; font-size: 11px; }
  .stacked tr[id] > :first-child { font-size: 14px; font-weight: 600; }
  .stacked .threads { border: 0; }
  .stacked .threads > td { padding: 0 14px 8px !important; }
  .thread { padding-left: 8px; font-size: 13px; }
  .thread div { grid-template-columns: 32px 1fr auto; gap: 0 6px; padding-left: 0; font-size: 12px; }
  .thread div bdi { grid-column: 2 / -1; }
  .thread div time { grid-column: 2; }
  table tr > td.normal { gap: 6px; padding: 0 6px !important; font-size: 12px; white-space: nowrap; }
  .normal a { padding: 4px 6px; line-height: 1.2; white-space: normal; overflow-wrap: normal; }
}
]]></style>
  </xsl:template>
</xsl:stylesheet>
