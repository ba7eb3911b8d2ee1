import { CloseButton, List, UnstyledButton } from '@mantine/core';
import { useCallbackRef, useHotkeys } from '@mantine/hooks';
import { IconDeviceMobile } from '@tabler/icons-react';
import { memo, useEffect, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import { useLocation, useNavigate } from 'react-router';
import { fullName } from '#shared/documents/people.ts';
import { shownIdentity } from '#shared/patients/card.ts';
import { makeRequest } from '../../data/operations.ts';
import { Slots } from '../../shell/extensions.tsx';
import { useLeaveAccountGuard } from '../../shell/leave.ts';
import { confirm } from '../../ui/confirm.tsx';
import { bufferTypeAhead } from '../../ui/type-ahead.ts';
import { askBeforeClose, mayLeavePage } from '../../ui/unsaved.ts';
import { usePatient } from '../current-patient.ts';
import { patientTabMarks } from '../extension-points.ts';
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
  const { tabs, activeId } = patients.state;
  // What is typed for a patient changes the list with every key, and must not redraw the strip.
  useOpenPatientsSlice(({ state }) =>
    [state.activeId, ...state.tabs.map((tab) => [tab.patientId, tab.page.path, hasDrafts(tab)])].join(),
  );
  const { showTabs } = useHeaderDisplay();
  const { pathname, state } = useLocation();
  const navigate = useNavigate();
  const switchTo = useCallbackRef(({ page }: PatientTab) => navigate(page.path, { state: page.state }));
  const isOnScreen = ({ patientId, page }: PatientTab) =>
    patientId === activeId && page.path === pathname && (state?.patientId ?? activeId) === activeId;
  const switchByKey = (tab: PatientTab) => {
    if (document.querySelector('[aria-modal=true]')) return;
    if (!isOnScreen(tab)) bufferTypeAhead();
    void switchTo(patients.tabOf(tab.patientId)!);
  };
  useDraftGuards(isOnScreen);
  useOpenHandedOverPatient();
  useHotkeys(
    tabs
      .slice(0, 9)
      .map((tab, index) => [`mod+Digit${index + 1}`, () => switchByKey(tab), { usePhysicalKeys: true }]),
    [],
    true,
  );

  // Even with tabs switched off, a patient with a draft must stay within reach.
  if (!showTabs && tabs.length < 2 && !tabs.some(hasDrafts)) return null;
  return (
    <nav className={classes.strip} aria-label={t('patientTabs.label', 'Patients ouverts')}>
      {tabs.map((tab) => (
        <Tab
          key={tab.patientId}
          patientId={tab.patientId}
          hasDraft={hasDrafts(tab)}
          isActive={tab.patientId === activeId}
          isOnScreen={isOnScreen(tab)}
          switchTo={switchTo}
        />
      ))}
    </nav>
  );
}

interface TabProps {
  patientId: number;
  hasDraft: boolean;
  isActive: boolean;
  /** The window shows this patient's page, not the agenda or a setting. */
  isOnScreen: boolean;
  switchTo(tab: PatientTab): void | Promise<void>;
}

/** Memoised, because every key that is typed for a patient changes the list of tabs. */
const Tab = memo(function Tab({ patientId, hasDraft, isActive, isOnScreen, switchTo }: TabProps) {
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
  const element = useRef<HTMLDivElement>(null);
  useEffect(() => {
    if (isActive) element.current?.scrollIntoView({ inline: 'nearest' });
  }, [isActive]);

  const open = () => {
    if (isOnScreen) return;
    bufferTypeAhead();
    // Many fields save when they lose the focus, and the opened page only takes it if nobody has it.
    if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
    void switchTo(patients.tabOf(patientId)!);
  };
  const close = async () => {
    const tab = patients.tabOf(patientId);
    if (tab && isAsked(tab, isOnScreen) && !(await confirmClose(tab))) return;
    if (isOnScreen) {
      if (!(await mayLeavePage({ isTabClosing: true }))) return;
      const { tabs } = patients.state;
      const index = tabs.findIndex((tab) => tab.patientId === patientId);
      const next = tabs[index + 1] ?? tabs[index - 1];
      await (next ? switchTo(next) : navigate('/', { flushSync: true }));
    }
    patients.close(patientId);
    if (!patients.state.tabs.length) void makeRequest('set-current-patient', { patientId: null });
  };
  const confirmClose = (tab: PatientTab) => {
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

  return (
    <div ref={element} className={classes.tab} data-on-screen={isOnScreen} data-inline={!showMatricule}>
      <UnstyledButton
        aria-pressed={isActive}
        title={name}
        // Who clicks the tab and types means the page, not the tab.
        onMouseDown={(event) => event.preventDefault()}
        onClick={open}
        onAuxClick={({ button }) => button === 1 && close()}
      >
        <span className={classes.name}>
          <Slots point={patientTabMarks} props={{ patientId }} />
          {hasDraft && (
            <span
              className={classes.draft}
              role="img"
              aria-label={t('patientTabs.hasDraft', 'Saisie en cours')}
            />
          )}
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

/** An open record asks about its visit itself, and can save it. */
const isAsked = (tab: PatientTab, isOnScreen: boolean): boolean =>
  isOnScreen && tab.page.path === RECORD_PATH ? hasLosableDrafts(tab) : hasDrafts(tab);

/** Asks before the account or the window closes on drafts, and closes all patients with the account. */
function useDraftGuards(isOnScreen: (tab: PatientTab) => boolean): void {
  const { t } = useTranslation();
  const patients = useOpenPatients();
  useEffect(
    () =>
      askBeforeClose(() => {
        const tabs = patients.state.tabs.filter(hasLosableDrafts);
        return tabs.length > 0 && <DraftLists tabs={tabs} withNames />;
      }),
    [patients],
  );
  useLeaveAccountGuard(async () => {
    const unsaved = patients.state.tabs.filter((tab) => isAsked(tab, isOnScreen(tab)));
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
  return patient && ` · ${fullName(patient)}`;
}
