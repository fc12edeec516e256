import type { ComposerControl } from '../types.ts'
import { ThreadComposer } from './ThreadComposer.tsx'

/** The controls of a composer without its prompt, for settings that select an agent. */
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
