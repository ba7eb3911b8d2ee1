/*
 * Shows the open patients as tabs and handles switching, closing and the questions about unsaved
 * drafts. The store of open patients holds the tabs, and the strip renders again only when a
 * digest of them changes. Tabs without enough room are also offered in a menu, found by watching
 * the DOM elements, whose order must match the list. Closing asks about drafts first, then leaves
 * the page, and only then removes the tab. Leaving the account or closing the window goes through
 * guards that read the store at that moment.
 */
import { CloseButton, List, Menu, UnstyledButton } from '@mantine/core';
import { useCallbackRef, useHotkeys } from '@mantine/hooks';
import { IconDeviceMobile } from '@tabler/icons-react';
import { memo, type RefObject, use, useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useLocation, useNavigate } from 'react-router';
import { fullName } from '#shared/documents/people.ts';
import { shownIdentity } from '#shared/patients/card.ts';
import { fold } from '#shared/text.ts';
import { makeRequest, useAnswers, WindowDoctor } from '../../data/operations.ts';
import { Slots } from '../../shell/extensions.tsx';
import { useLeaveAccountGuard } from '../../shell/leave.ts';
import { isDialogOpen } from '../../ui/pages/awaited-page.ts';
import { confirm } from '../../ui/pages/confirm.tsx';
import { mayLeavePage, takeBackQuestion } from '../../ui/pages/leave-page.ts';
import { askBeforeClose } from '../../ui/pages/unsaved.ts';
import { useOpenPatient, usePatient } from '../current-patient.ts';
import { patientTabButtons, patientTabMarks } from '../extension-points.ts';
import { numberOf } from '../search/patient-line.tsx';
import { PatientName } from '../search/patient-name.tsx';
import { formatAge } from './format-age.ts';
import { useOpenHandedOverPatient } from './hand-over.ts';
import {
  draftsOf,
  hasDrafts,
  hasLosableDrafts,
  type PatientTab,
  RECORD_PATH,
  useOpenPatients,
  useOpenPatientsSlice,
} from './open-patients.ts';
import { SexIcon, useHeaderDisplay } from './patient-facts.tsx';
import classes from './patient-tab-strip.module.css';

/** The open patients, in the window's header. Ctrl+1 to Ctrl+9 switch between them. */
export function PatientTabStrip() {
  const { t } = useTranslation();
  const patients = useOpenPatients();
  // Reading the state does not subscribe to it; the slice below decides when this renders again.
  // It yields a string, which compares by value: patient 7, active and with a draft on the record
  // page, gives "7,7,/patients/patient,true".
  const { tabs, activeId } = patients.state;
  // What is typed for a patient changes the list with every key, and must not redraw the strip.
  useOpenPatientsSlice(({ state }) =>
    [state.activeId, ...state.tabs.map((tab) => [tab.patientId, tab.page.path, hasDrafts(tab)])].join(),
  );
  const { pathname, state } = useLocation();
  // An active tab can be off screen, for example while the agenda is open, because its stored path
  // then differs from the current one. A location that names no patient counts as the active
  // patient's.
  const isOnScreen = ({ patientId, page }: PatientTab) =>
    patientId === activeId && page.path === pathname && (state?.patientId ?? activeId) === activeId;
  const { showTabs } = useHeaderDisplay();
  const openPatient = useOpenPatient();
  // The function keeps its identity while calling the latest closure. A new one on each render
  // would defeat the memoised `Tab`.
  const switchTo = useCallbackRef((patientId: number) =>
    openPatient(patientId, { tab: patients.tabOf(patientId), inNewTab: showTabs }),
  );
  // The keys still arrive while a dialog is open, so they are ignored then, unless the open
  // question can be taken back.
  const switchByKey = (patientId: number) => {
    if (!isDialogOpen() || takeBackQuestion()) void switchTo(patientId);
  };
  useDraftGuards(isOnScreen);
  useOpenHandedOverPatient();
  const ids = useSeenIds(tabs.map(({ patientId }) => patientId));
  // The empty list and `true` let the keys work in inputs and editable content too. Physical keys
  // are matched because some layouts, such as the French one, need Shift for digits.
  useHotkeys(
    ids
      .slice(0, 9)
      .map((id, index) => [`mod+Digit${index + 1}`, () => switchByKey(id), { usePhysicalKeys: true }]),
    [],
    true,
  );

  const bar = useRef<HTMLDivElement>(null);
  const hidden = useHiddenTabs(bar, tabs);
  // The names are in the order of `tabs`. With "durand", "morel", "durand", the first and last
  // position of "durand" are 0 and 2, so both of these tabs are marked and "morel" is not.
  const surnames = useSurnames(tabs);
  // Without an active tab the index is -1, which finds no element, so nothing scrolls.
  useActiveInSight(
    bar,
    tabs.findIndex(({ patientId }) => patientId === activeId),
    tabs.length,
  );

  // Even with tabs switched off, a patient with a draft must stay within reach.
  if (!showTabs && tabs.length < 2 && !tabs.some(hasDrafts)) return null;
  return (
    <nav className={classes.bar} aria-label={t('patientTabs.label', 'Patients ouverts')}>
      <div ref={bar} className={classes.strip}>
        {tabs.map((tab, index) => (
          <Tab
            key={tab.patientId}
            patientId={tab.patientId}
            hasDraft={hasDrafts(tab)}
            isActive={tab.patientId === activeId}
            isOnScreen={isOnScreen(tab)}
            // They may be twins.
            isNamesake={surnames.indexOf(surnames[index]!) !== surnames.lastIndexOf(surnames[index]!)}
            switchTo={switchTo}
          />
        ))}
      </div>
      {hidden.length > 0 && <HiddenTabs tabs={hidden} switchTo={switchTo} />}
    </nav>
  );
}

/** Who presses the key of a tab means whom he has seen there, not another one who took that tab over this moment. */
function useSeenIds(ids: readonly number[]): readonly number[] {
  const [seen, setSeen] = useState(ids);
  // `ids` is a new array on each render, so the effect depends on its joined text instead.
  const key = ids.join();
  useEffect(() => {
    // An equal count is taken to mean that one patient replaced another. When 4, 9 becomes 4, 12,
    // Ctrl+2 still means 9 for 300 ms. When 12 is added to 4, 9, the count differs and the keys
    // follow without that delay. A further change cancels the pending timer and starts anew.
    const isTakenOver = seen.length === ids.length;
    const timer = setTimeout(() => setSeen(ids), isTakenOver ? REACTION_MS : 0);
    return () => clearTimeout(timer);
  }, [key]);
  return seen;
}

/**
 * Milliseconds during which the keys keep their former meaning.
 */
const REACTION_MS = 300;

/** Scrolls to the active tab, again whenever a tab gets its name or a dot, or the strip gets narrower. */
function useActiveInSight(bar: RefObject<HTMLDivElement | null>, index: number, count: number): void {
  useEffect(() => {
    // The strip's children are looked up by tab index, so each `Tab` must render exactly one
    // element and nothing else may be put among them.
    const active = bar.current?.children[index];
    if (!bar.current || !active) return;
    // The observer also reports when it starts watching, which does the first scroll. With
    // "nearest", a tab that is fully in sight does not move.
    const observer = new ResizeObserver(() => active.scrollIntoView({ block: 'nearest', inline: 'nearest' }));
    for (const element of [bar.current, ...bar.current.children]) observer.observe(element);
    return () => observer.disconnect();
  }, [bar, index, count]);
}

/** The tabs for which the window has no room, since nothing else tells that the strip scrolls. */
function useHiddenTabs(bar: RefObject<HTMLDivElement | null>, tabs: readonly PatientTab[]): PatientTab[] {
  const [hidden, setHidden] = useState<ReadonlySet<Element>>(new Set());
  // The observer is set up again only when the patients or their order change, not when a draft
  // does.
  const ids = tabs.map(({ patientId }) => patientId).join();
  useEffect(() => {
    const { current: root } = bar;
    if (!root) return;
    const observer = new IntersectionObserver(
      (changes) =>
        setHidden((before) => {
          // Only changes are reported, so earlier findings are carried over, without the elements
          // that have left the DOM.
          const now = new Set([...before].filter((tab) => tab.isConnected));
          for (const { target, intersectionRatio } of changes)
            if (intersectionRatio < MOSTLY_SHOWN) now.add(target);
            else now.delete(target);
          return now;
        }),
      { root, threshold: MOSTLY_SHOWN },
    );
    // Each tab is reported once when watching starts, which fills the set without any scrolling.
    for (const tab of root.children) observer.observe(tab);
    return () => observer.disconnect();
  }, [bar, ids]);
  // Elements are matched to tabs by position. On the first render there are none yet, so no tab
  // counts as hidden.
  return tabs.filter((_, index) => hidden.has(bar.current?.children[index] as Element));
}

/**
 * The visible share below which a tab counts as hidden. Of a tab 200 pixels wide, 170 in sight are
 * 0.85 and put it in the menu, while 184 are 0.92 and do not. The observer has the same threshold,
 * so it reports as a tab crosses it.
 */
const MOSTLY_SHOWN = 0.9;

function useSurnames(tabs: readonly PatientTab[]): string[] {
  const doctor = use(WindowDoctor);
  const cards = useAnswers(
    'get-patient',
    tabs.map(({ patientId: id }) => ({ input: { id }, doctor })),
  );
  return cards.map(({ data }) => fold(data?.surname ?? ''));
}

/**
 * The button reads "+3" for three hidden tabs, and carries the dot if one of them has a draft, so
 * that a draft out of sight is still noticed.
 */
function HiddenTabs({ tabs, switchTo }: { tabs: readonly PatientTab[]; switchTo: TabProps['switchTo'] }) {
  const { t } = useTranslation();
  return (
    <Menu position="bottom-end" returnFocus={false}>
      <Menu.Target>
        <UnstyledButton
          className={classes.more}
          aria-label={t('patientTabs.more', {
            count: tabs.length,
            defaultValue_one: '{{count}} autre patient ouvert',
            defaultValue_other: '{{count}} autres patients ouverts',
          })}
        >
          {tabs.some(hasDrafts) && <DraftDot />}+{tabs.length}
        </UnstyledButton>
      </Menu.Target>
      <Menu.Dropdown>
        {tabs.map((tab) => (
          <Menu.Item key={tab.patientId} onClick={() => switchTo(tab.patientId)}>
            {hasDrafts(tab) && <DraftDot />}
            <TabName patientId={tab.patientId} />
          </Menu.Item>
        ))}
      </Menu.Dropdown>
    </Menu>
  );
}

function TabName({ patientId }: { patientId: number }) {
  const { t } = useTranslation();
  const { data: patient } = usePatient(patientId);
  // `undefined` means that the card has not arrived, `null` that there is none. Treating them
  // alike would call a patient deleted while the card loads.
  if (patient === undefined) return '…';
  return patient ? fullName(patient) : t('patientTabs.deleted', 'Fiche supprimée');
}

/**
 * The dot has no text, so its label is what a screen reader announces.
 */
function DraftDot() {
  const { t } = useTranslation();
  return (
    <span className={classes.draft} role="img" aria-label={t('patientTabs.hasDraft', 'Saisie en cours')} />
  );
}

/**
 * Apart from `switchTo` these are plain values, which lets the memo's shallow comparison work.
 * Passing the `PatientTab` itself would redraw on every key, since `setDraft` builds a new object
 * each time.
 */
interface TabProps {
  patientId: number;
  hasDraft: boolean;
  isActive: boolean;
  /** The window shows this patient's page, not the agenda or a setting. */
  isOnScreen: boolean;
  /** Another open patient has the same surname. */
  isNamesake: boolean;
  switchTo(patientId: number): void;
}

/** Memoised, because every key that is typed for a patient changes the list of tabs. */
const Tab = memo(function Tab(props: TabProps) {
  const { patientId, hasDraft, isActive, isOnScreen, isNamesake, switchTo } = props;
  const { t } = useTranslation();
  const patients = useOpenPatients();
  const navigate = useNavigate();
  const { data: patient } = usePatient(patientId);
  const { showAge, showSex, showMatricule } = useHeaderDisplay();
  const age = patient && formatAge(t, shownIdentity(patient).birth_date);
  const name = patient
    ? fullName(patient)
    : patient === null
      ? t('patientTabs.deleted', 'Fiche supprimée')
      : '…';

  const close = async () => {
    // The drafts are read from the store at the moment of closing, because the props only tell
    // whether there are any.
    const tab = patients.tabOf(patientId);
    const asked = tab && askedOf(tab, isOnScreen);
    if (asked && hasDrafts(asked) && !(await confirmClose(asked))) return;
    if (isOnScreen) {
      // The page on screen has its own say, also about the drafts that `askedOf` left out above. A
      // refusal leaves the tab and the page as they were.
      if (!(await mayLeavePage({ isTabClosing: true }))) return;
      // Read again, since the list may have changed while the questions were open.
      const { tabs } = patients.state;
      const index = tabs.findIndex((tab) => tab.patientId === patientId);
      // The right neighbour comes first, then the left one. Of A, B, C, closing B leads to C, and
      // closing C leads to B.
      const next = tabs[index + 1] ?? tabs[index - 1];
      // The page is left before the tab goes, because a patient header that is still mounted would
      // add its patient again on a change of location.
      await (next
        ? navigate(next.page.path, { state: next.page.state })
        : navigate('/', { flushSync: true }));
    }
    patients.close(patientId);
    // With the last tab gone, the server is told that there is no current patient.
    if (!patients.state.tabs.length) void makeRequest('set-current-patient', { patientId: null });
  };
  const confirmClose = (tab: PatientTab) => {
    // If all drafts are kept in the record, the question is worded more mildly and marked
    // harmless, as closing then loses nothing.
    const isLosing = hasLosableDrafts(tab);
    return confirm({
      title: t('patientTabs.closeWithFormsTitle', 'Fermer cet onglet ?'),
      message: (
        <>
          {isLosing &&
            t('patientTabs.closeWithFormsText', 'Ce qui est en cours pour {{patient}} sera perdu :', {
              patient: name,
            })}
          <DraftLists tabs={[tab]} />
        </>
      ),
      yes: isLosing
        ? t('patientTabs.closeWithFormsConfirm', 'Fermer et abandonner')
        : t('patientTabs.closeConfirm', 'Fermer l’onglet'),
      no: t('ui.keepEditing', 'Continuer la saisie'),
      isHarmless: !isLosing,
    });
  };

  // `onAuxClick` with button 1 is the middle mouse button, which closes the tab; the main button
  // switches to it.
  return (
    <div className={classes.tab} data-on-screen={isOnScreen} data-inline={!showMatricule}>
      <Slots point={patientTabButtons} props={{ patientId }} />
      <UnstyledButton
        aria-pressed={isActive}
        title={name}
        // Who clicks the tab and types means the page, not the tab.
        onMouseDown={(event) => event.preventDefault()}
        onClick={() => switchTo(patientId)}
        onAuxClick={({ button }) => button === 1 && close()}
      >
        <span className={classes.name} data-namesake={isNamesake}>
          <Slots point={patientTabMarks} props={{ patientId }} />
          {hasDraft && <DraftDot />}
          {patient ? (
            <PatientName surname={patient.surname} fullName={name} firstName={patient.name} />
          ) : (
            name
          )}
        </span>
        {patient && (showAge || showSex || showMatricule) && (
          <span className={classes.facts}>
            {patient.backend_patient_id && <IconDeviceMobile size={12} />}
            {showAge && age && <span title={age.longLabel}>{age.display}</span>}
            {showSex && <SexIcon sex={shownIdentity(patient).sex} size={12} />}
            {showMatricule && <span>{numberOf(patient)}</span>}
          </span>
        )}
      </UnstyledButton>
      <CloseButton
        size="xs"
        aria-label={t('patientTabs.close', 'Fermer {{patient}}', { patient: name })}
        onClick={close}
      />
    </div>
  );
});

/** Returns the tab with the drafts that are asked about before it closes. An open record asks about its visit itself. */
function askedOf(tab: PatientTab, isOnScreen: boolean): PatientTab {
  if (!isOnScreen || tab.page.path !== RECORD_PATH) return tab;
  // Elsewhere no record is there to ask, so all drafts count. On the open record, a draft flagged
  // `isAskedInRecord` is left out and an unflagged invoice stays. The result is a copy, and the
  // store keeps both.
  const asked = Object.entries(tab.drafts).filter(([, { isAskedInRecord }]) => !isAskedInRecord);
  return { ...tab, drafts: Object.fromEntries(asked) };
}

/** Asks before the account or the window closes on drafts, and closes all patients with the account. */
function useDraftGuards(isOnScreen: (tab: PatientTab) => boolean): void {
  const { t } = useTranslation();
  const patients = useOpenPatients();
  useEffect(
    () =>
      askBeforeClose(() => {
        // Closing the window asks only about drafts that would be lost. Those kept in a record, or
        // disposable ones, do not hold it up.
        const tabs = patients.state.tabs.filter(hasLosableDrafts);
        return tabs.length > 0 && <DraftLists tabs={tabs} withNames />;
      }),
    [patients],
  );
  useLeaveAccountGuard(async () => {
    // Unlike on closing the window, drafts kept in a record are asked about here too, though in
    // milder words if nothing would be lost.
    const unsaved = patients.state.tabs.map((tab) => askedOf(tab, isOnScreen(tab))).filter(hasDrafts);
    const isLosing = unsaved.some(hasLosableDrafts);
    const question = {
      title: isLosing
        ? t('patientTabs.leaveTitle', 'Quitter ce compte et abandonner ces saisies ?')
        : t('patientTabs.leaveTitleStored', 'Quitter ce compte ?'),
      message: <DraftLists tabs={unsaved} withNames />,
      yes: isLosing
        ? t('patientTabs.leaveConfirm', 'Quitter et abandonner')
        : t('patientTabs.leaveConfirmStored', 'Quitter'),
      no: t('ui.keepEditing', 'Continuer la saisie'),
      isHarmless: !isLosing,
    };
    if (unsaved.length && !(await confirm(question))) return false;
    // The closing is handed back as a function and not done here, so the tabs are still there when
    // the guard has answered.
    return () => {
      patients.closeAll();
      void makeRequest('set-current-patient', { patientId: null });
    };
  });
}

/** What would be lost, then what stays in the records. */
function DraftLists({ tabs, withNames = false }: { tabs: readonly PatientTab[]; withNames?: boolean }) {
  const { t } = useTranslation();
  const listOf = (isStored: boolean) => {
    // The negation turns a missing `isStored` into a proper boolean. Such a draft gives `true !==
    // false` and lands among the lost ones; with `isStored: true` it gives `false !== true` in the
    // other list.
    const items = tabs.flatMap((tab) =>
      draftsOf(tab)
        .filter((draft) => !draft.isStored !== isStored)
        .map(({ label }) => (
          <List.Item key={`${tab.patientId} ${label.key}`}>
            {t(label.key, label.french)}
            {withNames && <DraftOwner patientId={tab.patientId} />}
          </List.Item>
        )),
    );
    // An empty list gives `false`, which renders nothing and also drops the heading of the stored
    // drafts.
    return items.length > 0 && <List my="xs">{items}</List>;
  };
  const stored = listOf(true);
  return (
    <>
      {listOf(false)}
      {stored && t('patientTabs.storedDrafts', 'Pas encore enregistré, mais gardé dans le dossier :')}
      {stored}
    </>
  );
}

function DraftOwner({ patientId }: { patientId: number }) {
  const { data: patient } = usePatient(patientId);
  // Until the card is there, the draft is listed without a name.
  return patient && ` · ${fullName(patient)}`;
}
