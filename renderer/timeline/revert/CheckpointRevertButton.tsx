import { Undo2 } from 'lucide-react'
import { IconButton } from '../../frame/controls/IconButton.tsx'
import { t } from '../../frame/text/t.ts'

export type CheckpointRevertTarget = { itemId: string; onRequestRevert: (itemId: string) => void }

export function CheckpointRevertButton({ itemId, onRequestRevert }: CheckpointRevertTarget) {
  return (
    <IconButton
      size="sm"
      label={t('Revert to here')}
      tooltipPlacement="top"
      tooltipDelay={300}
      onPress={() => onRequestRevert(itemId)}
    >
      <Undo2 className="size-3.5" />
    </IconButton>
  )
}
