import type { ProcedureResult } from '../../../renderer/contracts/procedures/catalogue.ts'
import type { Store } from '../../store/openStore.ts'
import { readHostValue, writeHostValue } from '../../store/hostValues.ts'
import type { ForgeReach } from '../reachForge.ts'

type Marks = Record<string, string>

/**
 * The files that the account has marked as viewed, each with a fingerprint of its content at that time.
 * Stored on the host, so that all of the user's devices share the marks.
 */
export function viewedFiles(
  store: Store,
  { account, repository }: Pick<ForgeReach, 'account' | 'repository'>,
  number: number,
) {
  const name = `viewed-files:${JSON.stringify([account.host, account.login, repository, number])}`
  const read = () => readHostValue<Marks>(store, name) ?? {}
  const answer = (marks: Marks): ProcedureResult<'forgeGetPrViewedFiles'> => ({
    storage: 'host',
    files: Object.entries(marks).map(([path, fingerprint]) => ({ path, fingerprint })),
  })
  return {
    list: () => answer(read()),
    /** Marks a file as viewed. If the fingerprint is null, removes the mark. */
    mark: (path: string, fingerprint: string | null) =>
      store.transaction(() => {
        const { [path]: _, ...others } = read()
        const marks = fingerprint === null ? others : { ...others, [path]: fingerprint }
        writeHostValue(store, name, marks)
        return answer(marks)
      }),
  }
}
