/** Returns the style sheet that all HTML pages of a wiki include. */
export const defaultWikiStyles = (): string => `:root {
  color-scheme: light;
  --text: #1e293b;
  --muted: #64748b;
  --rule: #e2e8f0;
  --pale: #f8fafc;
  --accent: #2563eb;
}

* {
  box-sizing: border-box;
}

body {
  margin: 0;
  background: #fff;
  color: var(--text);
  font-family: Inter, ui-sans-serif, system-ui, -apple-system, "Segoe UI", "PingFang SC", "Microsoft YaHei", sans-serif;
}

.wiki-document {
  max-width: 1040px;
  margin: 0 auto;
  padding: 48px 40px 72px;
}

.document-header {
  margin-bottom: 32px;
  padding-bottom: 24px;
  border-bottom: 1px solid var(--rule);
}

.eyebrow {
  color: var(--accent);
  font-size: 12px;
  font-weight: 700;
  letter-spacing: 0.06em;
  text-transform: uppercase;
}

h1 {
  margin: 8px 0 12px;
  font-size: 30px;
  line-height: 1.25;
}

h2 {
  margin: 32px 0 12px;
  font-size: 20px;
}

h3 {
  margin: 24px 0 8px;
  font-size: 16px;
}

p,
li {
  font-size: 14px;
  line-height: 1.7;
}

.summary {
  max-width: 760px;
  margin: 0;
  color: var(--muted);
}

a {
  color: var(--accent);
}

table {
  width: 100%;
  border-collapse: collapse;
  font-size: 13px;
}

th,
td {
  padding: 10px 14px;
  border-bottom: 1px solid var(--rule);
  text-align: left;
  vertical-align: top;
}

th {
  background: var(--pale);
}

tbody tr:last-child > td {
  border-bottom: 0;
}

.table-scroll {
  overflow-x: auto;
  border: 1px solid var(--rule);
  border-radius: 8px;
}

.wiki-diagram {
  display: block;
  width: 100%;
  border: 1px solid var(--rule);
  border-radius: 8px;
  background: var(--pale);
}

.diagram-node rect {
  fill: #fff;
  stroke: #94a3b8;
}

.diagram-node text {
  fill: var(--text);
  font-size: 14px;
  font-weight: 700;
  text-anchor: middle;
}

.diagram-edge {
  fill: none;
  stroke: #94a3b8;
  stroke-width: 2px;
}

code {
  padding: 2px 5px;
  border-radius: 4px;
  background: #f1f5f9;
  font-family: ui-monospace, SFMono-Regular, Menlo, Consolas, monospace;
  font-size: 0.92em;
}

pre {
  overflow: auto;
  padding: 16px;
  border-radius: 8px;
  background: #0f172a;
  color: #e2e8f0;
}

pre code {
  padding: 0;
  background: none;
}

.worklog-toolbar {
  display: flex;
  justify-content: flex-end;
  margin-bottom: 16px;
}

.worklog-filter {
  display: flex;
  align-items: center;
  gap: 8px;
  color: var(--muted);
  font-size: 13px;
}

.worklog-filter select {
  min-width: 160px;
  padding: 6px 8px;
  border: 1px solid var(--rule);
  border-radius: 6px;
  background: #fff;
  color: var(--text);
  font: inherit;
}

.worklog-list {
  display: grid;
}

.worklog-entry {
  padding: 20px 0;
  border-bottom: 1px solid var(--rule);
}

.worklog-entry:last-child {
  border-bottom: 0;
}

.worklog-entry[hidden] {
  display: none;
}

.worklog-entry-meta {
  display: flex;
  flex-wrap: wrap;
  gap: 4px 12px;
  color: var(--muted);
  font-size: 12px;
  font-weight: 700;
}

.worklog-entry :is(h1, h2, h3) {
  margin: 6px 0;
  font-size: 17px;
}

@media (max-width: 720px) {
  .wiki-document {
    padding: 28px 18px 48px;
  }

  h1 {
    font-size: 25px;
  }

  th,
  td {
    padding: 8px 10px;
  }

  .worklog-toolbar {
    justify-content: flex-start;
  }

  .worklog-filter,
  .worklog-filter select {
    width: 100%;
  }
}
`
