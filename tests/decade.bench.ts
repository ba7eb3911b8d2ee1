/*
 * Measures how long a page takes to settle after each act of a working day, and how much memory is
 * left in use. bench fills a mailbox, starts the application on the ten-year practice, signs in
 * and walks through the acts once per round. timeUntilSettled times each act inside the page and
 * relies on the list of open calls that watchCalls keeps there, so watchCalls has to be installed
 * before the page is loaded. slowest and memory then turn the numbers into figures with a ratio to
 * their target.
 */
import { execFileSync } from 'node:child_process';
import { setTimeout as sleep } from 'node:timers/promises';
import type { KeyInput, Page } from 'puppeteer-core';
import { serverCertificate } from '../stand-ins/cns/certificates.ts';
import { MAIL_PASSWORD, startDovecot } from '../stand-ins/mail/dovecot.ts';
import { type Application, startApplication } from './application.ts';
import { addDecade, PASSWORD } from './decade-practice.ts';
import { pressWithControl } from './tabs.ts';

/**
 * names holds one entry for each round, so a further round needs a further name.
 */
const ROUNDS = 3;
const AIM_MS = 100;
/** Each round looks for others, so that nothing comes from a cache. */
const names = ['ribe', 'wema', 'noka'];
const MAILBOX = 'cabinet@weber.example';
const MAILS = 5000;
/** Idle workers end after a minute. */
const IDLE_MS = 70_000;

type Act = (page: Page, round: number) => Promise<unknown>;

const press =
  (...keys: KeyInput[]): Act =>
  async (page) => {
    for (const key of keys) await page.keyboard.press(key);
  };
/**
 * The locator waits until the element can be clicked, so an act may follow a page that is still
 * drawing.
 */
const click =
  (selector: string): Act =>
  (page) =>
    page.locator(selector).click();
const go = (path: string) => click(`nav a[href="${path}"]`);

const letter =
  (index: number): Act =>
  (page, round) =>
    page.keyboard.press(names[round]![index] as KeyInput);

/** What people do all day. Each round begins with the first, and each act with the page as the one before left it. */
const day: Record<string, Record<string, Act>> = {
  search: {
    'open it': (page) => pressWithControl(page, 'k'),
    'first letter': letter(0),
    'second letter': letter(1),
    'third letter': letter(2),
    'fourth letter': letter(3),
  },
  record: {
    'open a patient': press('Enter'),
    'open the search again': (page) => pressWithControl(page, 'k'),
    'type a number': (page, round) => page.keyboard.type(`62110000${round + 1}`),
    'open a large record': press('Enter'),
  },
  'agenda week': {
    'open it': go('/calendar'),
    'from day to week': click('label::-p-text(Semaine)'),
    'next week': press('PageDown'),
    'two weeks on': press('PageDown'),
    'week before': press('PageUp'),
    'open an appointment': click('[data-event-id]'),
    'close it': press('Escape'),
  },
  queue: {
    'open it': click('label::-p-text(File)'),
    'another person': (page, round) =>
      page.locator(`[data-calendar-sidebar-person-id]:nth-child(${2 + round}) button`).click(),
    'past visits': click('button::-p-text(Visites passées)'),
    'close them': press('Escape'),
  },
  history: {
    'open it': go('/invoices/history'),
    'type a name': (page) => page.keyboard.type('tomari'),
    'clear it': press('Escape'),
    unpaid: click('button::-p-text(Non payées)'),
    all: click('button::-p-text(Toutes)'),
    'by patient': click('th button::-p-text(Patient)'),
    'by date': click('th button::-p-text(Date)'),
    'open an invoice': click('tr[aria-rowindex="5"]'),
    'next invoice': press('ArrowDown'),
    'last invoice': press('End'),
  },
  dashboard: {
    'open it': go('/invoices/dashboard'),
    'by year': click('label::-p-text(Année)'),
    'by month': click('label::-p-text(Mois)'),
    invoices: click('[role=tab]::-p-text(Factures)'),
  },
  board: {
    'open it': go('/tasks'),
    'another board': click('[role=tab]::-p-text(Cabinet)'),
    'open a task': click('[data-task]'),
    'next task': click('[data-task]:nth-child(3)'),
    search: async (page) => {
      await page.focus('input[type=search], main input');
      await page.keyboard.press('7');
    },
    'clear it': press('Backspace'),
  },
  mail: {
    'open it': go('/mail'),
    'open a message': click('li[data-index="2"] > button'),
    'next message': click('li[data-index="3"] > button'),
  },
};

/**
 * Walks through a day in a practice of ten years. Prints each page's slowest act, then the memory that is left in use.
 * What every act took, and its calls with their milliseconds, goes to the error output.
 */
export async function bench() {
  const identity = serverCertificate();
  // Set before the application starts, so that it is in the environment it starts with.
  process.env.VUZO_MAIL_CA = identity.ca;
  const imap = await startDovecot(identity);
  for (let index = 0; index < MAILS; index++)
    imap.deliver(
      MAILBOX,
      `From: Patient ${index} <p${index}@example.org>\nSubject: Question ${index}\n\nBonjour\n`,
    );
  const application = await startApplication(addDecade);
  try {
    const page = await signIn(application);
    await addMailbox(page, imap.port);
    const times = new Map<string, number[]>();
    for (let round = 0; round < ROUNDS; round++)
      for (const [place, acts] of Object.entries(day))
        for (const [name, act] of Object.entries(acts)) {
          const key = `${place}: ${name}`;
          // Acts build on each other's page, so the first failure ends the walk. The new error
          // says which act it was and keeps the original as its cause.
          const { time, calls } = await timeUntilSettled(page, () => act(page, round)).catch((error) => {
            throw new Error(`${key} failed`, { cause: error });
          });
          times.set(key, [...(times.get(key) ?? []), time]);
          console.log(`${key}: ${Math.round(time)} ms; ${calls}`);
        }
    return [...slowest(times), ...(await memory(application, page))];
  } finally {
    await application.stop();
    await imap.close();
  }
}

/** Of each page, the act with the longest median. */
function slowest(times: ReadonlyMap<string, number[]>) {
  return Object.entries(day).map(([place, acts]) => {
    const all = Object.keys(acts).map((act) => {
      // With three rounds, index 1 is the median: 80, 200 and 90 ms sort to 80, 90 and 200, which
      // gives 90 as the value and 200 as the worst.
      const sorted = times.get(`${place}: ${act}`)!.toSorted((a, b) => a - b);
      return { name: `${place}: ${act}`, value: sorted[ROUNDS >> 1]!, worst: sorted.at(-1)! };
    });
    const found = all.reduce((one, other) => (other.value > one.value ? other : one));
    // A ratio above 1 misses the target: 150 ms against 100 gives 1.5.
    return { ...found, unit: 'ms', against: AIM_MS, ratio: found.value / AIM_MS };
  });
}

async function memory(application: Application, page: Page) {
  await sleep(IDLE_MS);
  // Process information is asked of the browser as a whole, so the session belongs to its target
  // and not to the page.
  const browser = await page.browser().target().createCDPSession();
  const { processInfo } = await browser.send('SystemInfo.getProcessInfo');
  // There can be several renderer processes; the largest one counts as the window.
  const windows = processInfo.filter(({ type }) => type === 'renderer').map(({ id }) => megabytesOf(id));
  return [
    figure('memory of the back end', megabytesOf(application.pid()), 300),
    figure('memory of a window', Math.max(...windows), 400),
  ];
}
const figure = (name: string, value: number, against: number) => ({
  name,
  value,
  unit: 'MB',
  against,
  ratio: value / against,
});
/**
 * ps gives the resident size in units of 1,024 bytes, so 307,200 becomes 300.
 */
const megabytesOf = (pid: number) =>
  Number(execFileSync('ps', ['-o', 'rss=', '-p', String(pid)], { encoding: 'utf8' })) / 1024;

async function signIn(application: Application): Promise<Page> {
  const page = await application.open();
  await page.locator('main button ::-p-text(Dr Anna Weber)').click();
  await page.locator('input[type=password]').fill(PASSWORD);
  await page.keyboard.press('Enter');
  await page.waitForSelector('nav a[href="/mail"]');
  // Takes effect from the next page load, which addMailbox brings about with goto. It then runs
  // before the page's own scripts, so their sockets already use the replaced send.
  await page.evaluateOnNewDocument(watchCalls);
  return page;
}

async function addMailbox(page: Page, port: number): Promise<void> {
  await page.goto(new URL('/misc/email-accounts', page.url()).href);
  await page.locator('button ::-p-text(Ajouter une boîte)').click();
  await page.locator('button ::-p-text(Autre fournisseur)').click();
  const values = {
    'Adresse e-mail': MAILBOX,
    'Mot de passe': MAIL_PASSWORD,
    'Serveur de réception': '127.0.0.1',
    'Port IMAP': String(port),
  };
  for (const [label, value] of Object.entries(values)) {
    // The label's htmlFor leads to its input. It goes into an attribute selector below, because an
    // id may hold characters that a # selector doesn't accept.
    const id = await page
      .locator(`[role=dialog] label::-p-text(${label})`)
      .map(({ htmlFor }) => htmlFor)
      .wait();
    // Selects what the field already holds, so that the text sent next replaces it.
    await page.$eval(`[id="${id}"]`, (input) => {
      (input as HTMLInputElement).focus();
      (input as HTMLInputElement).select();
    });
    await page.keyboard.sendCharacter(value);
  }
  await page.keyboard.press('Enter');
  await page.waitForSelector('::-p-text(Reliée)');
}

/** Nothing new has appeared for so long. */
const QUIET_MS = 500;

/**
 * Measures in the page, from the last key or click to the last frame in which something new appears. Waits until all calls
 * are answered, so that a late answer counts.
 */
async function timeUntilSettled(page: Page, act: () => Promise<unknown>) {
  const measurement = await page.evaluateHandle((quiet) => {
    // Only the answers of this act are listed. Calls still open from an earlier act stay in
    // openCalls and are waited for too.
    window.answered = [];
    const settled = new Promise<{ time: number; calls: string }>((resolve) => {
      let [start, last] = [0, 0];
      // Each key or click starts the clock anew, so typing counts from the last key. The listeners
      // run in the capture phase, before a handler in the page can stop the event.
      const restart = ({ timeStamp }: Event) => {
        start = timeStamp;
      };
      const acts = ['keydown', 'click'];
      for (const type of acts) addEventListener(type, restart, true);
      // A hint waits on purpose before it appears.
      const isNew = (node: Node) => !(node instanceof Element) || node.role !== 'tooltip';
      const observer = new MutationObserver((changes) => {
        // Changes before the first key or click don't count, nor does a change that only removes
        // nodes. An act after which things merely vanish therefore measures 0 ms.
        if (
          !start ||
          !changes.some(({ type, addedNodes }) => type !== 'childList' || [...addedNodes].some(isNew))
        )
          return;
        // A task queued from an animation frame runs once that frame is painted.
        requestAnimationFrame(() => setTimeout(() => (last = performance.now())));
      });
      observer.observe(document.body, { subtree: true, childList: true, characterData: true });
      const timer = setInterval(() => {
        // Three conditions: the act has begun, no call is open, and 500 ms have passed since the
        // later of start and last. With start at 1,000 and last at 1,180 it ends at the first
        // check from 1,680 on, and the time is 180.
        if (!start || window.openCalls.size || performance.now() - Math.max(start, last) < quiet) return;
        clearInterval(timer);
        observer.disconnect();
        for (const type of acts) removeEventListener(type, restart, true);
        resolve({ time: Math.max(0, last - start), calls: window.answered.join(' ') });
      }, 50);
    });
    // Wrapped in an object, because evaluateHandle would wait for a bare promise. The act could
    // then never begin, and the promise depends on the act.
    return { settled };
  }, QUIET_MS);
  await act();
  return measurement.evaluate(({ settled }) => settled);
}

declare global {
  interface Window {
    openCalls: Map<number, string>;
    answered: string[];
  }
}

/** Notes which calls wait for the back end, and how long each took. */
function watchCalls(): void {
  // The function is sent to the page as text, so it can use nothing from this module.
  window.openCalls = new Map();
  window.answered = [];
  const send = WebSocket.prototype.send;
  const times = new Map<number, number>();
  const onAnswer = ({ data }: MessageEvent) => {
    // Looks at the first 30 characters only, which spares parsing large answers. Without an id
    // there the result is NaN, which no open call has, and the message is passed over.
    const id = Number(/^\{"id":(\d+)/.exec(String(data).slice(0, 30))?.[1]);
    const call = window.openCalls.get(id);
    if (call && window.openCalls.delete(id))
      window.answered.push(`${call}=${Math.round(performance.now() - times.get(id)!)}`);
  };
  WebSocket.prototype.send = function (frame) {
    const { id, call } = JSON.parse(String(frame));
    // A frame without an id is sent but not waited for.
    if (id) {
      window.openCalls.set(id, call);
      times.set(id, performance.now());
    }
    // Adding the same listener to a socket again has no effect, so repeated sends still note each
    // answer once.
    this.addEventListener('message', onAnswer);
    // Sends last, so the call is on the list before its answer can come.
    send.call(this, frame);
  };
}
