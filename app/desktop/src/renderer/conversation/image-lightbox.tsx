import X from 'lucide-solid/icons/x'
import { createSignal, createUniqueId, Show } from 'solid-js'
import { Portal } from 'solid-js/web'
import { t } from '../text/t.ts'
import { Dialog } from '../ui/dialog.tsx'
import { ImageSaveButton } from './image-save-button.tsx'
import { showImageMenu } from './stored-image.ts'
import './image-lightbox.css'

export interface LightboxImage {
  /** The image as a data URL. */
  src: string
  name: string
  localPath: string
}

interface GeneratedImageLightboxProps {
  image: LightboxImage | undefined
  onClose: () => void
}

/** Shows one image as large as the window allows. */
function GeneratedImageLightbox(props: GeneratedImageLightboxProps) {
  const nameId = createUniqueId()
  return (
    <Show when={props.image}>
      {(image) => (
        // Render the dialog outside the message: an element around the message may clip its content.
        <Portal>
          <Dialog open onClose={props.onClose} labelledBy={nameId} class="lightbox">
            <div class="lightbox-bar">
              <ImageSaveButton localPath={image().localPath} />
              <button
                type="button"
                class="icon-button small"
                title={t('close')}
                aria-label={t('close')}
                onClick={() => props.onClose()}
              >
                <X size={16} />
              </button>
            </div>
            <img
              src={image().src}
              alt={image().name}
              onContextMenu={(event) => showImageMenu(event, image().localPath)}
            />
            <p id={nameId} class="cut">
              {image().name}
            </p>
          </Dialog>
        </Portal>
      )}
    </Show>
  )
}

/** Creates the enlarged view for the images of a message. It shows the image that the user has clicked. */
export function createLightbox() {
  const [image, open] = createSignal<LightboxImage>()
  return { open, Lightbox: () => <GeneratedImageLightbox image={image()} onClose={() => open()} /> }
}
