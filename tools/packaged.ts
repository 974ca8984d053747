// The first program of the packaged application. Its start script runs the one of the version that is installed.
import { readFileSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { appFolder } from '../app/desktop/src/main/shell/app-info.ts'
import { launch } from './launch.ts'

const versions = dirname(appFolder())
const program = () => {
  const version = readFileSync(join(versions, '..', 'current'), 'utf8').trim()
  return {
    node: join(versions, version, basename(process.execPath)),
    mainScript: join(versions, version, 'main', 'start.js'),
  }
}
const failed = (error: Error) => {
  console.error(error.message)
  return 1
}
process.exit(await launch(program, join(appFolder(), 'cloud', 'main.js')).catch(failed))
