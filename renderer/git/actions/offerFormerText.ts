import { t } from '../../frame/text/t.ts'
import { toast } from '../../frame/toast/toast.ts'

/** For what the user wrote and an agent has written over. Fields don't undo what they were given by code. */
export function offerFormerText(restore: () => void): void {
  toast.info(t('What you had written was replaced.'), {
    timeout: 0,
    actionProps: { children: t('Undo'), onPress: restore },
  })
}
