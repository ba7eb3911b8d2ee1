import type { SiteOptions } from '#desktop/desktop.ts';
import type { Language } from '#shared/languages.ts';
import type { DoctorCode } from '../core/data/doctor-code.ts';
import { serviceAddress } from '../network/services.ts';
import { sessionCookie } from './service.ts';
import { activeToken, type MessagingSettings } from './sessions.ts';

export interface Host {
  language: Language;
  colorScheme: 'dark' | 'light';
}

export interface WebsiteCalls {
  setSession(token: unknown, isRegistered: unknown): Promise<boolean>;
  clearSession(): Promise<boolean>;
  doctorData(): Promise<unknown>;
  unreadChanged(): void;
  viewChanged(state: unknown): void;
  navigate(path: unknown): void;
  openOutside(address: unknown): void;
}

/** What the website's pages start with. */
export const startData = ({ chat_anon_token, chat_native_lang }: MessagingSettings, host: Host) => ({
  anonToken: chat_anon_token ?? '',
  locale: chat_native_lang === 'de' ? 'de' : 'fr',
  ...host,
});

/**
 * The service's website for one doctor, in a storage of his own. The names that its pages look for are fixed by the
 * service.
 */
export function websiteOptions(
  owner: DoctorCode | null,
  settings: MessagingSettings,
  host: Host,
  { register, calls }: { register: boolean; calls: WebsiteCalls },
): SiteOptions {
  const address = new URL(serviceAddress('messaging'));
  if (register) address.searchParams.set('register', '1');
  return {
    storage: `messaging-${owner ?? 'start'}`,
    address: address.href,
    origins: [address.origin],
    // Set at each opening: a sign-out at another workstation counts here too.
    cookies: [sessionCookie(activeToken(settings))],
    start: { script: String(startPage), data: startData(settings, host), calls: { ...calls } },
  };
}

/** Runs in the service's pages, before their own scripts. */
function startPage(
  data: ReturnType<typeof startData>,
  call: (name: string, ...values: unknown[]) => Promise<unknown>,
): void {
  localStorage.setItem('tessaly_locale', data.locale);
  const refused = () => false;
  Object.assign(window, {
    __TESSALY_ELECTRON__: true,
    __TESSALY_ANON_TOKEN__: data.anonToken,
    __TESSALY_APP_LANGUAGE__: data.language,
    __TESSALY_COLOR_SCHEME__: data.colorScheme,
    __TESSALY_SET_SESSION_TOKEN__: (token: string, isRegistered: boolean) =>
      call('setSession', token, isRegistered).catch(refused),
    __TESSALY_CLEAR_SESSION_TOKEN__: () => call('clearSession').catch(refused),
    __TESSALY_GET_DOCTOR_DATA__: () => call('doctorData').catch(() => null),
    __TESSALY_NOTIFY_UNREAD__: () => void call('unreadChanged'),
    __TESSALY_NOTIFY_VIEW_STATE__: (state: unknown) => void call('viewChanged', state),
    __TESSALY_NAVIGATE__: (path: string) => void call('navigate', path),
  });
  const openOutside = (event: MouseEvent) => {
    const link = event.composedPath().find((element) => element instanceof HTMLAnchorElement);
    if (link?.target !== '_blank' || !/^https?:\/\//i.test(link.href)) return;
    event.preventDefault();
    void call('openOutside', link.href);
  };
  addEventListener('click', openOutside, true);
}

/** Tells the page that is shown about a change of the application's language or colours. */
export const hostChange = ({ language, colorScheme }: Host): string => `(() => {
  window.__TESSALY_APP_LANGUAGE__ = ${JSON.stringify(language)};
  window.__TESSALY_COLOR_SCHEME__ = ${JSON.stringify(colorScheme)};
  dispatchEvent(new CustomEvent('tessaly:desktop-app-language', { detail: ${JSON.stringify(language)} }));
  dispatchEvent(new CustomEvent('tessaly:host-color-scheme', { detail: ${JSON.stringify(colorScheme)} }));
})()`;
