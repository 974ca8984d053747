import { createMemo, Show } from 'solid-js'
import { t } from '../text/t.ts'
import { ForRecords } from '../ui/for-records.tsx'
import { type GeneratedImage, generatedImageAttachmentsFromBody } from './generated-images.ts'
import { createLightbox, type LightboxImage } from './image-lightbox.tsx'
import { ImageSaveButton } from './image-save-button.tsx'
import { createStoredImage, showImageMenu } from './stored-image.ts'
import './generated-image-previews.css'

/** Shows the generated images whose paths occur in an answer's text. */
export function GeneratedImagePreviews(props: { body: string }) {
  const { open, Lightbox } = createLightbox()
  const images = createMemo(() => generatedImageAttachmentsFromBody(props.body))
  return (
    <Show when={images().length}>
      <div class="generated-images">
        <ForRecords each={images()}>
          {(image) => <GeneratedImagePreview attachment={image()} onOpen={open} />}
        </ForRecords>
      </div>
      <Lightbox />
    </Show>
  )
}

interface GeneratedImagePreviewProps {
  attachment: GeneratedImage
  onOpen: (image: LightboxImage) => void
}

function GeneratedImagePreview(props: GeneratedImagePreviewProps) {
  const { name, localPath } = props.attachment
  const source = createStoredImage(() => localPath)
  return (
    <figure title={`${name}\n${localPath}`}>
      <button
        type="button"
        title={t('openImagePreview')}
        aria-label={t('openImagePreview')}
        disabled={!source()}
        onClick={() => props.onOpen({ src: source()!, name, localPath })}
        onContextMenu={(event) => showImageMenu(event, localPath)}
      >
        <Show when={source()} fallback={`Image generated at ${localPath}`}>
          <img src={source()} alt={name} />
        </Show>
      </button>
      <figcaption>
        <span class="cut">{name}</span>
        <Show when={source()}>
          <ImageSaveButton localPath={localPath} />
        </Show>
      </figcaption>
    </figure>
  )
}
