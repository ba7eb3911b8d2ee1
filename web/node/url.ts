export const pathToFileURL = (path: string) => new URL(`file://${path}`);
export const fileURLToPath = (url: string | URL) => decodeURIComponent(new URL(url).pathname);
export const { URL, URLSearchParams } = globalThis;
