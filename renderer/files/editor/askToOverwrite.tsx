/*
 * Builds a confirmation dialog from the editor's text and the file as it is now, with a diff if
 * the file can be read as text. Nothing is written here: the caller gets the answer as a promise
 * and has to act on it.
 */
import { Suspense } from 'react'
import { fileTextDiff } from '../../contracts/helpers/unifiedDiff.ts'
import type { ProjectFile } from '../../contracts/records/projects/projectFile.ts'
import { askToConfirm } from '../../frame/controls/askToConfirm.ts'
import { t } from '../../frame/text/t.ts'
import { DeferredInlineDiffView } from '../../shell/deferred/deferredFeatures.ts'

/** Asks the user whether to overwrite a file, and shows which of its current lines would be lost. */
export function askToOverwrite(path: string, text: string, present: ProjectFile): Promise<boolean> {
  // The present content is the old side, so lines that would be lost appear as deleted. A file
  // that is gone or isn't text gets no diff and a narrower dialog.
  const diff = present.status === 'ready' ? fileTextDiff(path, present.content ?? '', text) : undefined
  return askToConfirm({
    title: t('Overwrite the file?'),
    body: (
      <div className="flex flex-col gap-3">
        <p>
          {t(
            '{path} has been changed or deleted since you opened it. Your text would replace what is there now.',
            { path },
          )}
        </p>
        {diff && (
          <Suspense fallback={<p className="py-1 text-xs text-muted">{t('Preparing the diff…')}</p>}>
            <DeferredInlineDiffView diffText={diff} filePath={path} />
          </Suspense>
        )}
      </div>
    ),
    isWide: diff !== undefined,
    confirmLabel: t('Overwrite'),
  })
}
