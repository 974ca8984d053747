/** What a changed file says about where in a product the work was done. */

type Prefixes = readonly (readonly [prefix: string, label: string])[]

const MODULES: Prefixes = [
  ['app/desktop/src/renderer/', '桌面端界面'],
  ['app/desktop/src/main/', '桌面端主进程'],
  ['server/', '服务端'],
]
const AREAS: Prefixes = [
  ['app/desktop/src/renderer/', '桌面端界面'],
  ['app/desktop/src/main/', '桌面端主进程'],
  ['app/desktop/src/bridge/', '桌面端桥接'],
  ['app/desktop/', '桌面端'],
  ['app/server/', '服务端'],
  ['server/', '服务端'],
  ['packages/domain/', '领域模型'],
]
const OTHER_AREAS: Prefixes = [
  ['docs/', '文档'],
  ['.github/', 'CI 配置'],
]
const PROJECT_CONFIG = /^(package\.json|pnpm-lock\.yaml|tsconfig.*\.json|(vite|eslint)\.config\.[cm]?[jt]s)$/s

const segmentsOf = (path: string) => path.replaceAll('\\', '/').split('/').filter(Boolean)
const labelOf = (prefixes: Prefixes, segments: string[]) =>
  prefixes.find(([prefix]) => segments.join('/').startsWith(prefix))?.[1]

export function moduleLabelFromPath(path: string): string {
  const segments = segmentsOf(path)
  return labelOf(MODULES, segments) ?? (segments.slice(0, 2).join('/') || '通用模块')
}

export function areaLabelFromPath(path: string): string {
  const segments = segmentsOf(path)
  const known = labelOf(AREAS, segments)
  if (known) return known
  if (segments[0] === 'packages' && segments[1]) return `共享包 ${segments[1].trim()}`
  const other = labelOf(OTHER_AREAS, segments)
  if (other) return other
  if (isProjectConfigPath(path)) return '工程配置'
  return segments.slice(0, 2).join('/') || '通用变更'
}

const isProjectConfigPath = (path: string): boolean => PROJECT_CONFIG.test(segmentsOf(path).at(-1) ?? '')
