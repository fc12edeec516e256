/** The path of a browser that can run the tests; installs one if need be. */
export function ensureBrowser(): Promise<string>
