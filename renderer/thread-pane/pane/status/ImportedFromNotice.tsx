/*
 * Shows the name of the file a thread was imported from, with its full path as a tooltip.
 */
import { t } from '../../../frame/text/t.ts'
import { pathBasename } from '../../../frame/util/paths.ts'

export function ImportedFromNotice({ importedFrom: { path } }: { importedFrom: { path: string } }) {
  return (
    <p className="max-w-88 truncate text-2xs text-muted">
      {t('Imported from')}{' '}
      <span className="font-mono" title={path}>
        {pathBasename(path)}
      </span>
    </p>
  )
}
