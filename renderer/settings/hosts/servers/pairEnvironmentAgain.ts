import { t } from '../../../frame/text/t.ts'
import { showFailure } from '../../../frame/toast/showFailure.ts'
import { toast } from '../../../frame/toast/toast.ts'
import { pairEnvironmentDevice } from '../../../remote/environments/pairEnvironmentDevice.ts'
import { parentUnavailable } from '../../../remote/environments/parentAuthority.ts'
import type { RemoteServer } from '../../../remote/servers/types.ts'

/**
 * Pairs again with a machine that another host connects to over SSH. Such a machine has no pairing link, so
 * that host requests the access.
 */
export function pairEnvironmentAgain({ transport }: RemoteServer): void {
  const pair = async () => {
    if (transport?.kind !== 'environment' || !transport.parent) throw parentUnavailable()
    const { label } = await pairEnvironmentDevice(transport.parent, transport.environmentId)
    toast.success(t('Paired with {name}', { name: label }))
  }
  pair().catch(showFailure)
}
