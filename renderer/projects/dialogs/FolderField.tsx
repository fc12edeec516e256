/*
 * Shows a folder path inside a button that hands the press to its parent, or a muted prompt when
 * the path is empty.
 */
import { FolderOpen } from 'lucide-react'
import { FieldButton, type FieldButtonProps } from '../../frame/controls/FieldButton.tsx'
import { t } from '../../frame/text/t.ts'
import { PathText } from './PathText.tsx'

export function FolderField({
  path,
  ...field
}: Pick<FieldButtonProps, 'label' | 'onPress'> & { path: string }) {
  return (
    <FieldButton {...field} icon={<FolderOpen />}>
      {path ? <PathText path={path} /> : <span className="text-muted">{t('Choose a folder…')}</span>}
    </FieldButton>
  )
}
