import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'

/** Runs a command of the palette, if there is one and it makes sense now. */
export function runRegisteredCommand(id: string): void {
  // The commands reach all of the app, and the new-thread view with it.
  const run = async () => {
    const [{ listCommands }, { isCommandEnabled, runCommand }, { buildWhenClauseContext }] =
      await Promise.all([
        import('../../shell/commands/listCommands.ts'),
        import('../../shell/commands/command.ts'),
        import('../../shell/commands/buildWhenClauseContext.ts'),
      ])
    const command = listCommands().find((each) => each.id === id)
    if (command && isCommandEnabled(command, buildWhenClauseContext())) runCommand(command)
  }
  ignoreFailure(run())
}
