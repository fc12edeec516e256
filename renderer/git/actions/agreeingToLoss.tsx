import { isRecord } from '../../contracts/helpers/isRecord.ts'
import { askToConfirm } from '../../frame/controls/askToConfirm.ts'
import { FileNames } from '../../frame/controls/FileNames.tsx'
import { describeError } from '../../frame/text/describeError.ts'
import { t } from '../../frame/text/t.ts'
import { noteDeclinedCall } from '../../runtime/failureReports.ts'

/**
 * Runs a call that deletes or overwrites files. The host refuses if it can't keep a copy of some of them. This
 * function then names them to the user, and repeats the call if the user agrees to lose them.
 */
export async function agreeingToLoss<T>(call: (mayLose: string[]) => Promise<T>): Promise<T> {
  const agreed: string[] = []
  for (;;) {
    try {
      return await call(agreed)
    } catch (error) {
      const names = isRecord(error) && error.code === 'no_copy' ? namesIn(error) : []
      if (names.length === 0) throw error
      if (!(await askToLose(names))) {
        noteDeclinedCall(error)
        throw error
      }
      agreed.push(...names)
    }
  }
}

const namesIn = (error: unknown) => describeError(error).details.split('\n').filter(Boolean)

const askToLose = (names: readonly string[]) =>
  askToConfirm({
    title: t('Continue without a copy?'),
    body: (
      <div className="flex flex-col gap-1">
        <p>{t("Quorvane can't keep a copy of these, so they will be permanently lost:")}</p>
        <FileNames names={names} />
      </div>
    ),
    confirmLabel: t('Continue'),
  })
