import type { RuntimeItem } from '../../threads/runtime/types.ts'
import { LongTextBody } from '../markdown/LongTextBody.tsx'

type Props = { threadId: string; item: RuntimeItem; text: string; isTurnActive: boolean }

export function AssistantTextBody({ threadId, item, text, isTurnActive }: Props) {
  const revealKey = item.observedLive && isTurnActive ? `${threadId}\0${item.id}` : undefined
  return <LongTextBody text={text} isStreaming={item.state !== 'completed'} initialRevealKey={revealKey} />
}
