import { serviceAddress } from '../network/services.ts';

const site = () => new URL(serviceAddress('esanteSite'));

export const esanteAddress = (path: string): string => new URL(path, site()).href;
export const esanteOrigin = (): string => site().origin;
export const isEsante = (address: string): boolean => address.startsWith(`${site().origin}/`);

/** The application to which the agency's sign-in page leads back. Other pages have none. */
export const serviceOf = (address: string): string | null =>
  URL.parse(address)?.searchParams.get('service') ?? null;

const isThisComputer = (hostname: string) => /^(localhost|127(\.\d+){3}|\[::1\])$/.test(hostname);

/** A password goes over HTTPS only, or nowhere further than this computer. */
export function isSafeForPassword(): boolean {
  const { protocol, hostname } = site();
  return protocol === 'https:' || isThisComputer(hostname);
}

/** Whether a popup calls the program that reads the sign-in card. */
export function isCardMiddleware(address: string): boolean {
  const set = process.env.VUZO_CARD_MIDDLEWARE;
  const url = URL.parse(address);
  if (!url || !/^https?:$/.test(url.protocol)) return false;
  return set ? address.startsWith(set) : isThisComputer(url.hostname);
}
