import { KeptObservable } from '../../data/kept-observable.ts';
import { useSlice } from '../../data/observable.ts';
import type { Text } from '../../data/text.ts';
import { useInstallation } from '../../shell/context.ts';

/** A patient who is open in this window. */
export interface PatientTab {
  patientId: number;
  /** The page on which the user last worked for this patient. */
  page: { path: string; state: unknown };
  /** What is being typed for this patient, by form. */
  drafts: Readonly<Record<string, Draft>>;
}

export interface Draft {
  /** Names the form in the question before its draft is discarded. */
  label: Text;
  value: unknown;
  /** It only keeps a panel open, so discarding it loses nothing and asks nothing. */
  isDisposable?: boolean;
  /** The patient's record keeps it, so closing the tab asks but loses nothing. */
  isStored?: boolean;
  /** The open record asks about it by itself, and can save it. */
  isAskedInRecord?: boolean;
}

interface State {
  tabs: readonly PatientTab[];
  activeId: number | null;
}

export const RECORD_PATH = '/patients/patient';

export const draftsOf = ({ drafts }: PatientTab): Draft[] =>
  Object.values(drafts).filter(({ isDisposable }) => !isDisposable);

export const hasDrafts = (tab: PatientTab): boolean => draftsOf(tab).length > 0;

/** Whether closing the tab would lose something. */
export const hasLosableDrafts = (tab: PatientTab): boolean => draftsOf(tab).some(({ isStored }) => !isStored);

/** The patients that one person has open at one doctor, with their drafts. */
export class OpenPatients extends KeptObservable<State> {
  constructor(storageKey: string) {
    super(storageKey, { tabs: [], activeId: null });
  }

  /** Whether a patient's tab stays when another one is opened, although it holds no draft. */
  isHeld = (_patientId: number): boolean => false;

  tabOf(patientId: number | null): PatientTab | undefined {
    return this.state.tabs.find((tab) => tab.patientId === patientId);
  }

  /** Makes a patient the active one. A new patient takes the active tab's place, unless that holds a draft. */
  show(patientId: number, page: PatientTab['page'], { inNewTab = false } = {}): void {
    const { tabs, activeId } = this.state;
    const active = this.tabOf(activeId);
    const own = this.tabOf(patientId);
    const isFree = active && !hasDrafts(active) && !this.isHeld(active.patientId);
    const replaced = own ?? (isFree && !inNewTab ? active : undefined);
    const shown = { patientId, page, drafts: own?.drafts ?? {} };
    this.update({
      tabs: replaced ? tabs.map((tab) => (tab === replaced ? shown : tab)) : [...tabs, shown],
      activeId: patientId,
    });
  }

  /** Sets where a patient's tab leads. */
  setPage(patientId: number, page: PatientTab['page']): void {
    const { tabs } = this.state;
    this.update({ tabs: tabs.map((tab) => (tab.patientId === patientId ? { ...tab, page } : tab)) });
  }

  /**
   * Stores a draft, whose value must be JSON. Pass null once it is saved or empty, since closing a tab with a draft
   * asks first. A patient with a draft always has a tab.
   */
  setDraft(patientId: number, key: string, draft: Draft | null): void {
    const own = this.tabOf(patientId);
    if (!draft && !own?.drafts[key]) return;
    const { [key]: _, ...others } = own?.drafts ?? {};
    const page = own?.page ?? { path: RECORD_PATH, state: { patientId } };
    const changed = { patientId, page, drafts: draft ? { ...others, [key]: draft } : others };
    const { tabs } = this.state;
    this.update({
      tabs: own ? tabs.map((tab) => (tab === own ? changed : tab)) : [...tabs, changed],
    });
  }

  /**
   * After two cards were merged, the surviving one's tab takes over what is being typed for the other. A form that is
   * open for both stays with the tab that is gone.
   */
  takeOver(goneId: number, survivorId: number): void {
    const own = this.tabOf(survivorId)?.drafts ?? {};
    for (const [key, draft] of Object.entries(this.tabOf(goneId)?.drafts ?? {})) {
      if (own[key]) continue;
      this.setDraft(survivorId, key, draft);
      this.setDraft(goneId, key, null);
    }
    const rest = this.tabOf(goneId);
    if (rest && !hasDrafts(rest)) this.close(goneId);
  }

  /** Closes a tab and discards its drafts. */
  close(patientId: number): void {
    const { tabs, activeId } = this.state;
    this.update({
      tabs: tabs.filter((tab) => tab.patientId !== patientId),
      activeId: activeId === patientId ? null : activeId,
    });
  }

  closeAll(): void {
    this.update({ tabs: [], activeId: null });
  }
}

const stores = new Map<string, OpenPatients>();

/** Returns the open patients of the signed-in person at the window's doctor. Nobody else ever sees them. */
export function useOpenPatients(): OpenPatients {
  const { doctor, user } = useInstallation();
  const key = `open-patients ${doctor} ${user?.userId ?? ''}`;
  if (!stores.has(key)) stores.set(key, new OpenPatients(key));
  return stores.get(key)!;
}

/** Subscribes to a slice of the open patients. `select` must not build a new object. */
export function useOpenPatientsSlice<Slice>(select: (patients: OpenPatients) => Slice): Slice {
  const patients = useOpenPatients();
  return useSlice(patients, () => select(patients));
}
