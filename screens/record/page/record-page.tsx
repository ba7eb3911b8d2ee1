/*
 * Draws the page of the open patient and makes sure that unsaved work is dealt with on the way
 * out. The permission picks either the full record or the plain card. The record page brings
 * together the header with its actions, the failure notices and the columns, which wait for both
 * the settings and the record's types. Saving runs beside the drawing: useSaveOnLeaving links the
 * record's store to the guard, the closing of the window and the unmounting.
 */
import { Divider } from '@mantine/core';
import { useWindowEvent } from '@mantine/hooks';
import { memo, useEffect } from 'react';
import { fullName } from '#shared/documents/people.ts';
import { text } from '../../data/text.ts';
import type { Patient } from '../../patients/current-patient.ts';
import { patientActions, patientFooter } from '../../patients/extension-points.ts';
import { PatientHeader } from '../../patients/open/patient-header.tsx';
import { DeleteButton, PatientCard, WithOpenPatient } from '../../patients/patient-page.tsx';
import { usePermission } from '../../shell/context.ts';
import { Slots } from '../../shell/extensions.tsx';
import { WorkspacePage } from '../../ui/pages/layouts.tsx';
import { useSaveBeforeClose } from '../../ui/pages/save-before-close.ts';
import { Answered, Loading } from '../../ui/pages/states.tsx';
import { SaveVisitButton } from '../consultation/save-visit.tsx';
import { recordOverlays } from '../extension-points.ts';
import { useUnsavedConsultationGuard } from '../guard/unsaved-consultation-guard.tsx';
import { PatientLabelButton } from '../labels/label-button.tsx';
import { useRecordSettings } from '../layout/record-layout.ts';
import { FirstLayoutChoice } from '../layout/template-picker.tsx';
import { PatientNotesButton } from '../memos/patient-notes.tsx';
import { useDraftMark } from '../store/draft-mark.ts';
import { useColleaguesHistory, useOwnHistory } from '../store/history.ts';
import { useRecordData, useRecordStore } from '../store/record.ts';
import { Columns } from './columns.tsx';
import { CopyPatientButton } from './copy-button.tsx';
import { RecordFailures } from './record-failures.tsx';
import classes from './record-page.module.css';

/** The open patient's record. Without the right to medical data, only the card and the billing are shown. */
export function PatientRecordPage() {
  const Page = usePermission('patients.profile') ? PatientRecord : PatientCard;
  // The key mounts a new page for each patient, so no state carries over and the cleanup of the
  // previous record runs.
  return <WithOpenPatient>{(patient) => <Page key={patient.id} patient={patient} />}</WithOpenPatient>;
}

/** Its page is drawn again whenever another tab becomes the active one. */
const PatientRecord = memo(function PatientRecord({ patient }: { patient: Patient }) {
  const patientId = patient.id;
  const settings = useRecordSettings();
  const record = useRecordData(patientId, true);
  // Until the settings have arrived this counts as false, so nothing is taken as permission to
  // save without asking.
  useSaveOnLeaving(patient, settings.data?.historyActions.saveConsultationWithoutAsking ?? false);
  const actions = (
    <>
      <PatientNotesButton patientId={patientId} />
      <CopyPatientButton patient={patient} />
      <PatientLabelButton patient={patient} place="header" />
      <Slots point={patientActions} props={{ patientId: patient.id }} />
      <DeleteButton patient={patient} />
      <Divider orientation="vertical" />
      <SaveVisitButton patientId={patientId} />
    </>
  );
  // After a failed read the record is no longer pending, so the columns are drawn with empty type
  // lists. The history and the card stay usable, the typed fields drop out, and RecordFailures
  // says what failed.
  return (
    <WorkspacePage
      isCompact
      title={fullName(patient)}
      banner={<PatientHeader patientId={patientId} actions={actions} />}
      footer={
        <div className={classes.footer}>
          <Slots point={patientFooter} props={{ patientId }} />
          <PatientLabelButton patient={patient} place="footer" />
        </div>
      }
    >
      <FirstLayoutChoice />
      <Slots point={recordOverlays} props={{ patientId }} />
      <PrefetchHistory patientId={patientId} />
      <RecordFailures patientId={patientId} />
      <Answered by={settings}>
        {({ layout }) =>
          record.isPending ? (
            <Loading />
          ) : (
            <Columns
              patientId={patientId}
              layout={layout}
              consultationDataTypes={record.data?.consultationDataTypes ?? []}
              fixedDataTypes={record.data?.fixedDataTypes ?? []}
            />
          )
        }
      </Answered>
    </WorkspacePage>
  );
});

/** The blocks mount only once the types are known; their history needn't wait for that. */
function PrefetchHistory({ patientId }: { patientId: number }) {
  // Both results are ignored, as the blocks read the history themselves. In a component of its
  // own, an arriving answer redraws this one and not the whole page.
  useOwnHistory(patientId);
  useColleaguesHistory(patientId);
  return null;
}

const visitLabel = text('recordBlocks.consultationData', 'Consultation');

/** Covers every way off the record: a link, another patient, a reload, the end of the window. */
function useSaveOnLeaving(patient: Patient, saveWithoutAsking: boolean): void {
  const store = useRecordStore(patient.id);
  const { visit, fixed } = store;
  // The visit is registered under the same label as its block, and the result goes on to the guard
  // below.
  const isLeftForLater = useDraftMark(patient.id, visit, 'visit', visitLabel, { isAskedInRecord: true });
  // The patient object can change while its id stays the same, so the store is handed the current
  // one each time.
  useEffect(() => store.setPatient(patient), [store, patient]);
  useUnsavedConsultationGuard({
    ...{ patientId: patient.id, visit, isLeftForLater, saveWithoutAsking },
    // These are functions and not values, so the guard sees the state at the moment it asks and
    // not that of the last drawing.
    isWrittenElsewhere: () => store.isWrittenElsewhere(),
    hasUnsavedFixedData: () => fixed.unsavedTypeIds.length > 0,
    saveFixedData: () => store.saveFixedDataOrAsk({ canStay: true }),
  });
  useSaveBeforeClose(() => store.flush());
  // A page being hidden can't wait for an answer or ask a question, so the drafts of the visit and
  // of the fixed data are both flushed without one.
  useWindowEvent('pagehide', () => {
    visit.drafts.flushQuietly();
    fixed.drafts.flushQuietly();
  });
  // The page can also end without a guard, as when the user's right is withdrawn.
  useEffect(
    () => () => {
      // Runs on unmounting or when the store changes. The page is going already, hence canStay is
      // false, and the save isn't awaited because a cleanup can't hold React back.
      store.visit.release();
      void store.saveFixedDataOrAsk({ canStay: false });
    },
    [store],
  );
}
