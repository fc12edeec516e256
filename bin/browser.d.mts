/** Returns the path of a browser that can run the tests, and installs one if necessary. */
export function ensureBrowser(): Promise<string>
