import type { ComposerControl } from '../types.ts'
import { ThreadComposer } from './ThreadComposer.tsx'

/** The composer's controls alone, for choosing an agent where nothing is written. */
export function ComposerToolbar({ controls }: { controls: ComposerControl[] }) {
  return (
    <ThreadComposer
      toolbarOnly
      compact
      hideSubmitButton
      submitDisabled
      submitLabel=""
      controls={controls}
      onSubmit={() => undefined}
    />
  )
}
