/** The first page of a section of the project's documents. */
const defaultWikiIndexDocument = (title: string, summary: string, visual: string): string => `<!doctype html>
<html lang="zh-CN">
<head>
  <meta charset="utf-8">
  <meta name="viewport" content="width=device-width, initial-scale=1">
  <title>${title}</title>
  <link rel="stylesheet" href="../assets/styles/wiki.css">
  <script src="../assets/scripts/wiki.js" defer></script>
</head>
<body>
  <main class="wiki-document">
    <header class="document-header">
      <span class="eyebrow">Project Wiki</span>
      <h1>${title}</h1>
      <p class="summary">${summary}</p>
    </header>
    <section aria-labelledby="purpose">
      <h2 id="purpose">目录说明</h2>
${visual}
    </section>
  </main>
</body>
</html>
`

export const defaultDesignIndex = (): string =>
  defaultWikiIndexDocument(
    'Design',
    '每个稳定的模块对应一份语义化的 HTML 文档，主要用图来表达系统之间的关系。',
    designFlow(),
  )

function designFlow(): string {
  const labels = ['需求', '方案与权衡', '实现', '证据']
  const [width, gap] = [150, 40]
  const left = (index: number) => 20 + index * (width + gap)
  const nodes = labels.map(
    (label, index) => `        <g class="diagram-node">
          <rect x="${left(index)}" y="60" width="${width}" height="60" rx="10"/>
          <text x="${left(index) + width / 2}" y="95" text-anchor="middle">${label}</text>
        </g>`,
  )
  const edges = labels
    .slice(1)
    .map(
      (_, index) =>
        `        <line class="diagram-edge" x1="${left(index) + width}" y1="90" x2="${left(index + 1) - 4}" y2="90" marker-end="url(#arrow)"/>`,
    )
  return `      <svg class="wiki-diagram" viewBox="0 0 760 180" role="img" aria-labelledby="flow-title flow-description">
        <title id="flow-title">设计落地流程</title>
        <desc id="flow-description">需求经过方案与权衡进入实现，最后由证据确认。</desc>
        <defs>
          <marker id="arrow" viewBox="0 0 10 10" refX="9" refY="5" markerWidth="6" markerHeight="6" orient="auto">
            <path d="M0 0 10 5 0 10z" fill="#94a3b8"/>
          </marker>
        </defs>
${[...nodes, ...edges].join('\n')}
      </svg>`
}

export const defaultDiscussIndex = (): string =>
  defaultWikiIndexDocument(
    'Discuss',
    '记录仍在讨论中的方案、权衡、被否决的提议和未决问题。',
    `      <table>
        <thead>
          <tr><th>阶段</th><th>产出</th><th>去向</th></tr>
        </thead>
        <tbody>
          <tr><td>收集</td><td>事实、来源、参与者</td><td>保留上下文</td></tr>
          <tr><td>比较</td><td>方案、收益、成本、风险</td><td>形成决定</td></tr>
          <tr><td>稳定</td><td>已接受的结论</td><td>提升到 <code>../design/</code></td></tr>
        </tbody>
      </table>`,
  )
