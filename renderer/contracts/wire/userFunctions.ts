/**
 * Put this at the start of a bash script to define the functions that the user has in a terminal, such as
 * nvm. Start files only define functions in an interactive shell, so the script starts one and copies its
 * functions. Whatever else these files do or print has no effect on the script.
 */
export const USER_FUNCTIONS = `quorvane_functions=$(command bash -ic 'printf "\\n#functions\\n"; declare -f' </dev/null 2>/dev/null)
case $quorvane_functions in *'#functions'*) eval "\${quorvane_functions##*'#functions'}" ;; esac
unset quorvane_functions
declare -F nvm >/dev/null || if [ -s "$NVM_DIR/nvm.sh" ]; then . "$NVM_DIR/nvm.sh" --no-use; fi`
