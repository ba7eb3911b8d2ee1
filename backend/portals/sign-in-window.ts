import type { Site, SiteOptions } from '#desktop/desktop.ts';
import { logActivity } from '../core/calls/activity-log.ts';
import { openPageSite } from '../core/calls/page-sites.ts';
import { announce } from '../core/events.ts';
import type { Call } from '../core/operation.ts';
import { desktop } from '../core/processes/desktop.ts';
import { esanteOrigin, isCardMiddleware } from './addresses.ts';
import { type CodeMailboxIssue, codeMailboxesOf } from './code-mailboxes.ts';
import { forCode, readCredentials } from './credentials.ts';
import { type Credentials, EsanteSignIn } from './sign-in.ts';

const MIDDLEWARE_MS = 10_000;

/** The mailbox that can't be read, by window and website. */
const issues = new Map<string, CodeMailboxIssue>();
const keyOf = (window: string | null, name: string) => `${window} ${name}`;

export const issueOf = (window: string | null, name: string): CodeMailboxIssue | null =>
  issues.get(keyOf(window, name)) ?? null;

interface Wanted extends Omit<SiteOptions, 'onPage' | 'origins'> {
  /** Names the caller in the logs. */
  log: string;
  use: 'portal' | 'services';
  onPage(signIn: EsanteSignIn, credentials: Credentials | null): NonNullable<SiteOptions['onPage']>;
}

/**
 * Opens a website in which the doctor signs in to the eHealth agency, and signs in for him if he allows it. `name` is the
 * page's name for it. Whatever has to be read first belongs in `prepare`: the page may close meanwhile, and the website with it.
 */
export async function openSignInWindow(
  call: Call,
  name: string,
  prepare: () => Wanted | Promise<Wanted>,
): Promise<void> {
  const { window } = call;
  const tell = (issue: CodeMailboxIssue | null) => {
    if (issue) issues.set(keyOf(window, name), issue);
    else if (!issues.delete(keyOf(window, name))) return;
    announce('portals', null);
  };
  let signIn: EsanteSignIn | undefined;
  const site: Site = await openPageSite(window, name, async () => {
    const { log, use, onPage, ...options } = await prepare();
    const credentials = await readCredentials(call, use);
    signIn = new EsanteSignIn({
      credentials: forCode(credentials),
      mailboxes: codeMailboxesOf(call),
      onIssue: (issue) => (issue && issueOf(window, name) ? undefined : tell(issue)),
      onStopped(step, reason) {
        console.warn(`[${log}] eSanté auto-login stopped:`, step, reason);
        logActivity(call, log, `esante-auto-login/${step}`, { value: 'auto', reason });
      },
    });
    return {
      ...options,
      origins: [esanteOrigin()],
      onPage: onPage(signIn, credentials),
      takesPopup(address) {
        if (!isCardMiddleware(address)) return false;
        void callMiddleware(window, address);
        return true;
      },
    };
  });
  if (!signIn) return;
  site.onClosed(() => {
    signIn?.detach();
    tell(null);
  });
}

/** The site asks the card program to read the card, and follows by itself what comes of it. */
async function callMiddleware(window: string | null, address: string): Promise<void> {
  try {
    await fetch(address, { signal: AbortSignal.timeout(MIDDLEWARE_MS) });
  } catch {
    if (window) desktop().send(window, 'card-middleware-silent', null);
  }
}
