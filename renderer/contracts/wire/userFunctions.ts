/**
 * For the start of a bash script: defines what the user can call in a terminal, such as nvm. Start files define functions only for
 * an interactive shell, so one is asked for them; whatever else these files do or print stays there.
 */
export const USER_FUNCTIONS = `quorvane_functions=$(command bash -ic 'printf "\\n#functions\\n"; declare -f' </dev/null 2>/dev/null)
case $quorvane_functions in *'#functions'*) eval "\${quorvane_functions##*'#functions'}" ;; esac
unset quorvane_functions
declare -F nvm >/dev/null || if [ -s "$NVM_DIR/nvm.sh" ]; then . "$NVM_DIR/nvm.sh" --no-use; fi`
