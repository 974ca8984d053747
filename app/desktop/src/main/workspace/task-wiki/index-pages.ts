import { isChinese } from '@quillmere/domain/preferred-language'

const chinese = {
  lang: 'zh-CN',
  purpose: '目录说明',
  design: '每个稳定的模块对应一份语义化的 HTML 文档，主要用图来表达系统之间的关系。',
  flow: ['需求', '方案与权衡', '实现', '证据'],
  flowTitle: '设计落地流程',
  flowDescription: '需求经过方案与权衡进入实现，最后由证据确认。',
  discuss: '记录仍在讨论中的方案、权衡、被否决的提议和未决问题。',
  stages: [
    ['阶段', '产出', '去向'],
    ['收集', '事实、来源、参与者', '保留上下文'],
    ['比较', '方案、收益、成本、风险', '形成决定'],
    ['稳定', '已接受的结论', '提升到 <code>../design/</code>'],
  ],
}
const english: typeof chinese = {
  lang: 'en',
  purpose: 'About This Folder',
  design:
    'Each stable module has one semantic HTML document, which shows mainly by diagrams how systems relate.',
  flow: ['Need', 'Options', 'Implementation', 'Evidence'],
  flowTitle: 'From need to evidence',
  flowDescription:
    'A need leads through options and their trade-offs to the implementation, and evidence confirms it.',
  discuss: 'Options still under discussion, trade-offs, rejected proposals and open questions.',
  stages: [
    ['Stage', 'Output', 'Where it goes'],
    ['Collect', 'Facts, sources, people involved', 'Kept as context'],
    ['Compare', 'Options, benefits, costs, risks', 'Leads to a decision'],
    ['Settle', 'Accepted conclusions', 'Moved to <code>../design/</code>'],
  ],
}
const textsIn = (language: string) => (isChinese(language) ? chinese : english)

/** Returns the HTML of the first page of a wiki section. */
const defaultWikiIndexDocument = (
  { lang, purpose }: typeof chinese,
  title: string,
  summary: string,
  visual: string,
): string => `<!doctype html>
<html lang="${lang}">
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
      <h2 id="purpose">${purpose}</h2>
${visual}
    </section>
  </main>
</body>
</html>
`

export function defaultDesignIndex(language: string): string {
  const texts = textsIn(language)
  return defaultWikiIndexDocument(texts, 'Design', texts.design, designFlow(texts))
}

function designFlow({ flow: labels, flowTitle, flowDescription }: typeof chinese): string {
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
        <title id="flow-title">${flowTitle}</title>
        <desc id="flow-description">${flowDescription}</desc>
        <defs>
          <marker id="arrow" viewBox="0 0 10 10" refX="9" refY="5" markerWidth="6" markerHeight="6" orient="auto">
            <path d="M0 0 10 5 0 10z" fill="#94a3b8"/>
          </marker>
        </defs>
${[...nodes, ...edges].join('\n')}
      </svg>`
}

export function defaultDiscussIndex(language: string): string {
  const texts = textsIn(language)
  const [head, ...rows] = texts.stages.map((cells, row) => {
    const cell = row ? 'td' : 'th'
    return `          <tr>${cells.map((text) => `<${cell}>${text}</${cell}>`).join('')}</tr>`
  })
  const table = `      <table>
        <thead>
${head}
        </thead>
        <tbody>
${rows.join('\n')}
        </tbody>
      </table>`
  return defaultWikiIndexDocument(texts, 'Discuss', texts.discuss, table)
}
