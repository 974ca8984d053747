import { inLanguage } from '../text/t.ts'

/** Labels for the parts of a project, by the beginning of a changed file's path. The first match counts. */

type Prefixes = readonly (readonly [prefix: string, english: string, chinese: string])[]

const MODULES: Prefixes = [
  ['app/desktop/src/renderer/', 'Desktop interface', '桌面端界面'],
  ['app/desktop/src/main/', 'Desktop main process', '桌面端主进程'],
  ['server/', 'Server', '服务端'],
]
const AREAS: Prefixes = [
  ['app/desktop/src/renderer/', 'Desktop interface', '桌面端界面'],
  ['app/desktop/src/main/', 'Desktop main process', '桌面端主进程'],
  ['app/desktop/src/bridge/', 'Desktop bridge', '桌面端桥接'],
  ['app/desktop/', 'Desktop', '桌面端'],
  ['app/server/', 'Server', '服务端'],
  ['server/', 'Server', '服务端'],
  ['packages/domain/', 'Domain model', '领域模型'],
]
const OTHER_AREAS: Prefixes = [
  ['docs/', 'Documentation', '文档'],
  ['.github/', 'CI configuration', 'CI 配置'],
]
const PROJECT_CONFIG = /^(package\.json|pnpm-lock\.yaml|tsconfig.*\.json|(vite|eslint)\.config\.[cm]?[jt]s)$/s

const segmentsOf = (path: string) => path.replaceAll('\\', '/').split('/').filter(Boolean)
function labelOf(prefixes: Prefixes, segments: string[]): string | undefined {
  const known = prefixes.find(([prefix]) => segments.join('/').startsWith(prefix))
  return known && inLanguage(known[1], known[2])
}

export function moduleLabelFromPath(path: string): string {
  const segments = segmentsOf(path)
  return labelOf(MODULES, segments) ?? (segments.slice(0, 2).join('/') || inLanguage('General', '通用模块'))
}

export function areaLabelFromPath(path: string): string {
  const segments = segmentsOf(path)
  const known = labelOf(AREAS, segments)
  if (known) return known
  if (segments[0] === 'packages' && segments[1])
    return inLanguage('Shared package ', '共享包 ') + segments[1].trim()
  const other = labelOf(OTHER_AREAS, segments)
  if (other) return other
  if (isProjectConfigPath(path)) return inLanguage('Project configuration', '工程配置')
  return segments.slice(0, 2).join('/') || inLanguage('general changes', '通用变更')
}

const isProjectConfigPath = (path: string): boolean => PROJECT_CONFIG.test(segmentsOf(path).at(-1) ?? '')
