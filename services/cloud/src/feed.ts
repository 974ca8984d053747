import { createReadStream, lstatSync } from 'node:fs'
import { join } from 'node:path'
import { HttpError, type PublicRoutes, Reply } from './call.ts'

/** Serves the update feed from a folder that contains the files for all platforms. */
export function feedRoutes(folder: string): PublicRoutes {
  return {
    'GET /binaries/desktop/:/:': ({ ids: [platform, name] }) => {
      const path = join(folder, name!)
      const plain = (platform === 'windows' || platform === 'macos') && /^[^./\\:\0][^/\\:\0]*$/.test(name!)
      const file = plain ? lstatSync(path, { throwIfNoEntry: false }) : undefined
      if (!file?.isFile()) throw new HttpError(404, 'There is no such file.')
      return new Reply((signal) => createReadStream(path, { signal }), {
        'content-type': 'application/octet-stream',
        'content-length': String(file.size),
      })
    },
  }
}
