/** Made by the build from the icon theme. Each table leads from a name in lower case to the name of an icon. */
declare module 'virtual:file-icon-theme' {
  const theme: Record<'fileNames' | 'fileExtensions' | 'folderNames' | 'languageIds', Record<string, string>>
  export default theme
}
