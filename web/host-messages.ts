import { makeRequest } from '../screens/data/operations.ts';
import type { createRouter } from '../screens/shell/router.tsx';

/*
 * A page that embeds the demo shows visitors around by messages: {type, data}. Each table has one kind of message.
 * Elements are found by their `data-demo`, or by another mark that the screens have anyway.
 */

type Data = Record<string, unknown>;
/** Selectors of what is shown, the preferred one first. */
type Find = string | readonly string[];

const RECORD = '/patients/patient';
const SEARCH = '/patients/patient-search';
const DASHBOARD = '/invoices/dashboard';

/** A block of the record has its final size only when its content is there. */
const blockOf = (name: string) => `[data-demo=${name}]:not(:empty)`;
const columnOf = (name: string) => `[data-layout-column]:has(${blockOf(name)})`;
const composer = blockOf('historyComposer');
const medicine = `${composer} [data-current] [data-autofocus]`;
const instructions = `${composer} [data-current] [data-demo=instructions]`;
const chosenOption = (option: string) => [`${option}[data-combobox-selected]`, option];
const topAct = ['[data-demo="act C1"]', '[data-demo^="act "]'];
const numberCells = 'main [role=grid] tbody tr:not([aria-hidden]) > td:nth-child(2)';
const invoicePatients = chosenOption('[role=listbox] [role=option]');

/** Answers "GET-SELECTED-AREA-…" with "SELECTED-AREA-…" and the element's place in the frame. */
const areas: Record<string, Find> = {
  'LEFT-MENU-INVOICE-HISTORY': 'nav a[href="/invoices/history"]',
  'HEADER-PATIENT-NAME': '[data-demo=patient-name]',
  'HEADER-PATIENT-ADDRESS': '[data-demo=patient-address]',
  // One button prints; whether it asks for the printer is a setting.
  'HEADER-PRINT-BUTTON': '[data-demo=print-prescription]',
  'HEADER-FAST-PRINT-BUTTON': '[data-demo=print-prescription]',
  'HEADER-DOTS-MENU': '[data-demo=new-document]',
  'SEARCH-PATIENT': 'main [data-demo=patient-search]',
  HISTORY: composer,
  CONSULTATION: columnOf('consultationData'),
  'FIXED-DATA': columnOf('fixedData'),
  CHARTS: ['healthCharts', 'labCharts', 'growthCharts'].map(blockOf),
  'CNS-MEDICATION-PRICE': '[data-demo=medicine-price]',
  'CERTIFICATE-SCOLARE-MODAL-INCAPSCHOOL-CHECKBOX': '[data-demo=certScolaire] [data-field=isIncapSchool]',
  'CERTIFICATE-SCOLARE-MODAL-PREVIEW-BUTTON': '[data-demo=certScolaire] [type=submit]',
  'INVOICE-PATIENT-SEARCH': '[data-demo=invoice-patient]',
  'INVOICE-PATIENT-SEARCH-1-OPTION': '[role=listbox] [role=option]',
  'INVOICE-STEP-1-TOP-BUTTON': topAct,
  'INVOICE-STEP-2-PID-CNS-CODE-INFO': '[data-demo=simulated-act]',
  'INVOICE-STEP-2-PID-CNS-RESULT-INFO': '[data-demo=simulation-total]',
  'INVOICE-STEP-2-PID-PAYMENT-BUTTONS': '[data-demo=payment-choices]',
  'INVOICE-STEP-3-PID-PRINT': '[data-demo=print]',
  'INVOICE-STEP-3-PID-PRINT-AND-MARK-AS-PAID-BY-CNS': '[data-demo=print]',
  'INVOICE-HISTORY-NEW-INVOICES-BUTTON': '[data-demo="status invoice_not_sent"]',
  'INVOICE-HISTORY-OPEN-STATUSES-BUTTON': '[data-demo=other-statuses]',
  'INVOICE-HISTORY-PAID-STATUS-BUTTON': '[data-demo="status paid"]',
  'INVOICE-HISTORY-RESET-FILTERS-BUTTON': '[data-demo=reset-filters]',
};

const clicks: Record<string, Find> = {
  'PRESS-PRINT': '[data-demo=print-prescription]',
  'PRESS-HEADER-DOTS-MENU': '[data-demo=new-document]',
  'PRESS-CERTIFICATE-SCOLARE-MODAL-PREVIEW-BUTTON': '[data-demo=certScolaire] [type=submit]',
  'SUBMIT-FOUND-PATIENT': chosenOption('main [aria-busy=false] [data-demo=found-patient]'),
  'SUBMIT-INVOICE-STEP-1-TOP-BUTTON': topAct,
  'SUBMIT-INVOICE-STEP-1-FOUND-PATIENT': invoicePatients,
  'SUBMIT-INVOICE-STEP-2-PID-PAYMENT-BY-CARD': '[data-demo="pay card"]',
  'SUBMIT-INVOICE-STEP-3-PID-PRINT-AND-MARK-AS-PAID-BY-CNS': '[data-demo=print]',
  'SUBMIT-INVOICE-HISTORY-RESET-FILTERS-BUTTON': '[data-demo=reset-filters]',
  'SUBMIT-INVOICE-HISTORY-OPEN-STATUSES-BUTTON': '[data-demo=other-statuses]',
};

/** Puts the message's value into a field, or adds it to what the field holds. */
const typing: Record<string, { into: Find; adds?: true }> = {
  'TYPE-SEARCH-PATIENT': { into: 'main [data-demo=patient-search]' },
  'TYPE-SEARCH-INVOICE-PATIENT': { into: '[data-demo=invoice-patient]' },
  'TYPE-MEDICATION': { into: medicine, adds: true },
  'TYPE-MEDICATION-INSTRUCTION': { into: instructions, adds: true },
};

const pages: Record<string, string> = {
  'GO-TO-CORVAN-TIDE-STEP-1': '/invoices/invoice-step-1',
  'GO-TO-CORVAN-TIDE-HISTORY': '/invoices/history',
  'GO-TO-DASHBOARD': DASHBOARD,
};

type Router = ReturnType<typeof createRouter>;
type Handler = (data: Data, router: Router) => unknown;

const handlers: Record<string, Handler> = {
  ...mapped(areas, (find, name) => async () => tellArea(name, [await appears(find)])),
  ...mapped(clicks, (find) => async () => press(await appears(find, ':not(:disabled)'))),
  ...mapped(typing, ({ into, adds }) => async (data) => {
    const field = await appears(into);
    type(field, `${adds ? field.value : ''}${data.value ?? ''}`);
  }),
  ...mapped(pages, (path) => (_, router) => router.navigate(path)),
  'TYPE-ENTER-ON-MEDICATION': async () => enter(await appears(medicine)),
  'TYPE-ENTER-ON-MEDICATION-INSTRUCTION': async () => enter(await appears(instructions)),
  'TYPE-SHIFT-ENTER-ON-MEDICATION-INSTRUCTION': async () => {
    const field = await appears(instructions);
    type(field, `${field.value}\n`);
  },
  'FIND-INVOICE-PATIENT-SEARCH-1-OPTION': () => appears('[role=listbox] [role=option]'),
  'FIND-INVOICE-HISTORY-PAID-STATUS-BUTTON': () => appears('[data-demo="status paid"]'),
  'SUBMIT-INVOICE-HISTORY-PAID-STATUS-BUTTON': async () => {
    if (!shown('[data-demo="status paid"]').length) press(await appears('[data-demo=other-statuses]'));
    press(await appears('[data-demo="status paid"]'));
    press(await appears('[data-demo=other-statuses]'));
  },
  'GET-SELECTED-AREA-INVOICE-HISTORY-NUMBER-CELLS': async () => {
    await appears(numberCells);
    tellArea('INVOICE-HISTORY-NUMBER-CELLS', shown(numberCells));
  },
  'GET-SELECTED-AREA-NEW-MEDICATION': async () => {
    // The composer grows with each medicine, and its place is told again. The first time is at once.
    resized.observe(await appears(composer));
  },
  'GET-SELECTED-AREA-HISTORY-MEDICATION-CHECKBOX': onTick((tick) =>
    tellArea('HISTORY-MEDICATION-CHECKBOX', [tick]),
  ),
  'GET-SELECTED-AREA-HISTORY-MEDICATION-GROUP-CHECKBOX': onTick((tick) =>
    tellArea('HISTORY-MEDICATION-GROUP-CHECKBOX', [tick]),
  ),
  'HISTORY-PRESS-MEDICATION-CHECKBOX': onTick(press),
  'HISTORY-PRESS-MEDICATION-GROUP-CHECKBOX': onTick(press),
  'DARK-MODE': () => switchColours('light'),
  'LIGHT-MODE': () => switchColours('dark'),
  'GO-TO-PATIENT': async ({ patientId }, router) => {
    if (router.state.location.pathname === RECORD) return tell('PATIENT-LOADED', true);
    const patient = await makeRequest('get-patient', { id: Number(patientId) });
    if (patient) await router.navigate(RECORD, { state: { patientId: patient.id } });
  },
  'GO-TO-SEARCH-PATIENT': (_, router) =>
    shown('main [data-demo=patient-search]').length
      ? tell('SEARCH-PATIENT-LOADED', true)
      : router.navigate(SEARCH),
};

/**
 * Obeys the page that embeds this one, and nobody else. Messages of one type wait for each other, and for the element
 * that they name.
 */
export function obeyHost(router: Router): void {
  if (parent === window) return;
  const queues = new Map<string, Promise<unknown>>();
  addEventListener('message', ({ source, data: message }) => {
    const { type: name, data } = Object(message);
    const handle = Object.hasOwn(handlers, name) && handlers[name];
    if (source !== parent || !handle) return;
    const before = queues.get(name) ?? Promise.resolve();
    queues.set(
      name,
      before
        .then(() => handle({ ...message, ...Object(data) }, router))
        .catch((error) => console.error(`Error in handler for ${name}`, error)),
    );
  });
  let path = '';
  const announce = async ({ location, navigation }: Router['state']) => {
    if (navigation.state !== 'idle' || location.pathname === path) return;
    path = location.pathname;
    if (path === DASHBOARD) tell('DASHBOARD-LOADED', true);
    if (path !== SEARCH) return;
    await appears('main [data-demo=patient-search]');
    tell('SEARCH-PATIENT-LOADED', true);
  };
  router.subscribe(announce);
  void announce(router.state);
}

/** The host may be any page, and learns nothing but places on the screen. */
const tell = (type: string, data: unknown) => parent.postMessage({ type, data }, '*');

function mapped<Value>(table: Record<string, Value>, handler: (value: Value, name: string) => Handler) {
  return Object.fromEntries(
    Object.entries(table).map(([name, value]) => [
      (table as unknown) === areas ? `GET-SELECTED-AREA-${name}` : name,
      handler(value, name),
    ]),
  );
}

const resized = new ResizeObserver((entries) => {
  for (const { target } of entries) if (target.isConnected) tellArea('NEW-MEDICATION', [target]);
});

function tellArea(name: string, elements: readonly Element[]): void {
  const places = elements.map((element) => element.getBoundingClientRect());
  const left = Math.min(...places.map((place) => place.left));
  const top = Math.min(...places.map((place) => place.top));
  const right = Math.max(...places.map((place) => place.right));
  const bottom = Math.max(...places.map((place) => place.bottom));
  tell(`SELECTED-AREA-${name}`, { rect: new DOMRect(left, top, right - left, bottom - top).toJSON() });
}

const shown = (selector: string): Element[] =>
  [...document.querySelectorAll(selector)].filter((element) => element.getClientRects().length);

/** Resolves to the element as soon as it is shown and in that state. */
async function appears(find: Find, state = '*'): Promise<HTMLInputElement> {
  for (;;) {
    const element = [find]
      .flat()
      .flatMap(shown)
      .find((each) => each.matches(state));
    if (element) return element as HTMLInputElement;
    await new Promise((changed) => setTimeout(changed, 50));
  }
}

/** Uses the check box of a history row, by its place, or of one of the row's lines. One that isn't there is passed over. */
function onTick(use: (tick: HTMLElement) => void): Handler {
  return async ({ index0, index1 = -1 }) => {
    await appears('[data-demo=historyList] [data-index]');
    const ticks = shown(`[data-demo=historyList] [data-index="${Number(index0)}"] [type=checkbox]`);
    const tick = ticks[Number(index1) + 1];
    if (tick) use(tick as HTMLElement);
  };
}

function press(element: HTMLElement): void {
  element.click();
}

/** React hears of a new value only if it is set as the browser does it. */
function type(field: HTMLInputElement | HTMLTextAreaElement, text: string): void {
  field.focus();
  Object.getOwnPropertyDescriptor(Object.getPrototypeOf(field), 'value')!.set!.call(field, text);
  field.dispatchEvent(new Event('input', { bubbles: true }));
}

const enter = (field: HTMLElement) =>
  field.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', code: 'Enter', bubbles: true }));

function switchColours(from: 'light' | 'dark'): void {
  if (document.documentElement.dataset.mantineColorScheme === from)
    document.querySelector<HTMLElement>('[data-demo=color-scheme]')?.click();
}
