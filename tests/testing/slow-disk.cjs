// Delays flushing files to disk, as on a machine that is busy with a build. Loaded into the application with
// NODE_OPTIONS.
const files = require('node:fs/promises')
const { syncBuiltinESMExports } = require('node:module')

const { open } = files
files.open = async (...args) => {
  const file = await open(...args)
  const sync = file.sync.bind(file)
  file.sync = () => new Promise((done) => setTimeout(done, 300)).then(sync)
  return file
}
syncBuiltinESMExports()
