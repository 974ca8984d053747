// For NODE_OPTIONS: what is written reaches the disk only after a while, as during a build.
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
