/** Converts an SVG image to a PNG image. Even a small SVG can take forever to draw, so it is drawn in a frame with
 * its own process. Returns `undefined` if that takes too long. */
export async function rasterizeSvg(url: string): Promise<string | undefined> {
  const frame = document.createElement('iframe')
  frame.hidden = true
  frame.setAttribute('sandbox', 'allow-scripts')
  frame.srcdoc = `<script>(${draw})(${JSON.stringify(url)}, ${devicePixelRatio})</script>`
  const answer = new Promise<string | undefined>((resolve) => {
    const receive = (event: MessageEvent) => {
      if (event.source !== frame.contentWindow) return
      const { data } = event
      removeEventListener('message', receive)
      resolve(typeof data === 'string' && data.startsWith('data:image/png;') ? data : undefined)
    }
    addEventListener('message', receive)
    setTimeout(() => {
      removeEventListener('message', receive)
      resolve(undefined)
    }, MAX_DRAWING_MS)
  })
  document.body.append(frame)
  const drawn = await answer
  frame.remove()
  return drawn
}

const MAX_DRAWING_MS = 5000

/** The source code of this function is copied into the frame, so the function cannot use anything that is defined
 * outside. */
async function draw(url: string, scale: number): Promise<void> {
  const image = new Image()
  image.src = url
  await image.decode().catch(() => {})
  const canvas = document.createElement('canvas')
  canvas.width = image.naturalWidth * scale
  canvas.height = image.naturalHeight * scale
  canvas.getContext('2d')?.drawImage(image, 0, 0, canvas.width, canvas.height)
  parent.postMessage(canvas.toDataURL(), '*')
}
