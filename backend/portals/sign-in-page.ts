/*
 * Scripts for the two ways through the sign-in page. With a code, `pageState` tells which form is
 * up, `sendLoginForm` sends name and password, and `sendCode` sends the code from the mail.
 * `signInClassically` needs no code and works on the page's own functions and hidden fields. The
 * first three answer with a word for the caller to act on, the last with nothing.
 */
import { inPage } from './in-page.ts';

/* What the program does on the eHealth agency's sign-in page. The ids are the page's own. */

export type PageState = 'code' | 'loginForm' | 'pending';

export const pageState = inPage(({ find, isShown }): PageState => {
  // A hidden code field doesn't count, and a shown one wins over a login form in the same page.
  if (isShown(find('OttFortCode'))) return 'code';
  return find('OttFortId') ? 'loginForm' : 'pending';
});

/** Asks for a code by e-mail. Answers "sent", or why the form couldn't be sent. */
export const sendLoginForm = inPage(async ({ find, type, until }, username: string, password: string) => {
  // Shared by both waits below: if the service takes 15 seconds to appear, 5 are left for the
  // button.
  const deadline = Date.now() + 20_000;
  const [name, secret, send] = [find('OttFortId'), find('OttFortPassword'), find('OttFortSendButton')];
  if (!name || !secret || !send) return 'no-form';
  const service = () =>
    document.querySelector<HTMLInputElement>('#ideossoLoginForm input[name="service"]')?.value;
  if (!(await until(service, deadline, 50))) return 'not-ready';
  document.querySelector<HTMLElement>('[href="#OttFort"], [data-bs-target="#OttFort"]')?.click();
  const byMail = find('mailOttFort');
  // A click on a ticked checkbox would clear it, hence the test.
  if (byMail && !byMail.checked) byMail.click();
  type(name, username);
  type(secret, password);
  // An enabled button isn't enough: until the tab is active and `authMode` names it, the form
  // could go out for another way of signing in.
  const isReady = () =>
    !send.disabled &&
    find('hrefOttFort')?.classList.contains('active') &&
    find('authMode')?.value.includes('OttFort');
  if (!(await until(isReady, deadline, 50))) return 'not-sent';
  send.click();
  return 'sent';
});

/** Answers "typed" if there is a code already, and otherwise like `sendLoginForm`. */
export const sendCode = inPage(async ({ find, isShown, type, until }, code: string) => {
  const [field, connect] = [find('OttFortCode'), find('OttFortConnexionButton')];
  if (!field || !connect || !isShown(field)) return 'no-field';
  // Whatever stands in the field, perhaps typed by the doctor, is neither overwritten nor sent.
  if (field.value) return 'typed';
  type(field, code);
  if (!(await until(() => !connect.disabled, Date.now() + 10_000, 50))) return 'not-sent';
  connect.click();
  return 'sent';
});

/** Signs in with name and password alone, once for each sign-in page. */
export const signInClassically = inPage(async ({ find, until }, username: string, password: string) => {
  interface Page {
    submitIdeossoLoginForm?: () => void;
    authentification?: {
      _prepareLogin?: { getIdeossoUrl?: () => unknown; _authModes?: string[]; _authMode?: string };
    };
    jQuery?: (element: Element) => { tab?: (action: string) => void };
    __esanteAutoLoginDone?: boolean;
  }
  const page = window as unknown as Page;
  const MARK = 'esanteAutoLoginDone';
  // Access to the storage can throw. The mark on `window` then stands in for it, but is lost when
  // the page loads anew.
  const store = () => {
    try {
      return sessionStorage;
    } catch {
      return null;
    }
  };
  if (store()?.getItem(MARK) === '1' || page.__esanteAutoLoginDone) return;
  const form = () => find('ideossoLoginForm') as unknown as HTMLFormElement | null;
  const isLoaded = () => find('hrefClassique') && form() && page.submitIdeossoLoginForm;
  // Waits up to 15 seconds (60 × 250 ms). A page whose form never came stays unmarked, so a later
  // run can try again.
  if (!(await until(isLoaded, Date.now() + 60 * 250, 250))) return;
  // Marked before anything is sent: if the name or password is rejected and the page reloads in
  // this tab, they aren't sent again and again.
  store()?.setItem(MARK, '1');
  page.__esanteAutoLoginDone = true;

  const prepared = () => page.authentification?._prepareLogin;
  const isPrepared = () =>
    prepared()?.getIdeossoUrl?.() && prepared()?._authModes?.length && prepared()?._authMode;
  // The outcome is ignored. After at most 10 seconds (200 × 50 ms), the next line decides by the
  // modes present, and gives up if `Classique` isn't among them.
  await until(isPrepared, Date.now() + 200 * 50, 50);
  if (!prepared()?._authModes?.includes('Classique')) return;

  const showTab = () => {
    const link = find('hrefClassique')?.querySelector<HTMLElement>('[href="#Classique"]');
    link?.click();
    if (link) page.jQuery?.(link).tab?.('show');
  };
  const fill = (selector: string, value: string) => {
    const field = form()?.querySelector<HTMLInputElement>(selector);
    if (field) field.value = value;
    return field;
  };
  const chooseMode = () => {
    fill('[name="authMode"]', 'Classique');
    fill('[name="_authMode"]', 'Classique');
    fill('[name="_eventId"]', 'submitClassique');
  };
  showTab();
  await until(() => find('hrefClassique')?.classList.contains('active'), Date.now() + 40 * 100, 100);
  chooseMode();
  fill('#username', username)?.dispatchEvent(new Event('input', { bubbles: true }));
  fill('#password', password)?.dispatchEvent(new Event('input', { bubbles: true }));
  // Tab and mode are set once more because the page's handlers may have changed them on the
  // `input` events, and the form must go out as `Classique`.
  showTab();
  chooseMode();
  page.submitIdeossoLoginForm?.();
});
