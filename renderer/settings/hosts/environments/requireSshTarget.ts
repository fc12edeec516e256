import { SshConnectionSchema } from '../../../contracts/records/hosts/sshConnection.ts'
import { t } from '../../../frame/text/t.ts'

/** Returns a trimmed SSH target. Throws a message for the user if `ssh` would misinterpret the text. */
export function requireSshTarget(typed: string): string {
  const target = typed.trim()
  if (SshConnectionSchema.shape.target.safeParse(target).success) return target
  throw new Error(t('Enter an SSH host, alias, or user@host.'))
}
