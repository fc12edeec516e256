import { SshConnectionSchema } from '../../../contracts/records/hosts/sshConnection.ts'
import { t } from '../../../frame/text/t.ts'

/** Where a machine is, without the spaces around it. Refuses in words what `ssh` would take for something else. */
export function requireSshTarget(typed: string): string {
  const target = typed.trim()
  if (SshConnectionSchema.shape.target.safeParse(target).success) return target
  throw new Error(t('Enter an SSH host, alias, or user@host.'))
}
