import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { useThrowAwayHome } from '../../shell/testing/home.ts'
import { toolVariables } from './user-tools.ts'

const home = useThrowAwayHome()

test('of the variables of a shell those pass that name folders and mirrors', () => {
  const folder = join(home.path, 'jdk')
  for (const path of [folder, join(home.path, '.rustup')]) {
    mkdirSync(path)
    writeFileSync(join(path, 'release'), '')
  }
  const passing = {
    JAVA_HOME: folder,
    PKG_CONFIG_PATH: folder,
    ELECTRON_MIRROR: 'https://mirror.example/electron/',
    COREPACK_INTEGRITY_KEYS: '{"npm":[{"keyid":"SHA256:jl3bwswu80Pj","key":"MFkwEwYHKoZIzj0CAQYI"}]}',
    TZ: 'Asia/Shanghai',
  }
  const withheld = {
    API_KEY: 'hers',
    ODD_KEY: '/hers+Zm9v/YmFy',
    COREPACK_NPM_TOKEN: 'hers',
    OWN_REGISTRY: 'https://ann:hers@own.example',
    CARGO_HOME: folder,
    AWS_CONFIG_FOLDER: folder,
    ZDOTDIR: folder,
    MAVEN_OPTS: '-Dpassword=hers',
  }
  for (const [name, value] of Object.entries({ ...passing, ...withheld })) vi.stubEnv(name, value)
  const found = toolVariables()
  expect(found).toMatchObject({ ...passing, RUSTUP_HOME: join(home.path, '.rustup') })
  expect(Object.keys(withheld).filter((name) => name in found)).toEqual([])
})
