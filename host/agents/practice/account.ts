import { existsSync, rmSync, writeFileSync } from 'node:fs'
import { createInterface } from 'node:readline/promises'
import { type AuthMethod, RequestError } from '@agentclientprotocol/sdk/unstable'

const { PRACTICE_ACCOUNT: file, PRACTICE_KEY: key } = process.env

const METHODS: AuthMethod[] = [
  { id: 'account', name: 'Practice account' },
  { id: 'terminal', name: 'Sign in at a terminal', type: 'terminal', args: ['--sign-in'] },
  {
    id: 'key',
    name: 'Practice key',
    _meta: { type: 'env_var', vars: [{ name: 'PRACTICE_KEY', label: 'Key' }] },
  },
]

/**
 * Simulates an account, to try out every way of signing in. If `PRACTICE_ACCOUNT` names a file, the user is
 * signed in while that file exists.
 */
export const account = file
  ? {
      methods: METHODS,
      requireSignIn() {
        if (!key && !existsSync(file)) throw RequestError.authRequired()
      },
      signIn: () => writeFileSync(file, ''),
      signOut: () => rmSync(file, { force: true }),
      async signInAtTerminal(): Promise<never> {
        await createInterface(process.stdin, process.stdout).question('Press Enter to sign in. ')
        writeFileSync(file, '')
        process.exit(0)
      },
    }
  : undefined
