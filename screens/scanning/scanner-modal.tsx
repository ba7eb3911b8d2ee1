/*
 * Shows the dialog in which pages are scanned, put in order, described and stored. `useScan`
 * supplies the pages, `form` collects what is typed or recognized, and `save` passes both to
 * `saveScannedPdf`. The props make three uses of it: for a known patient, standalone with a choice
 * of patient, or for a task, where `taskSave` supplies the fields, the title and the labels.
 * Scanning, recognition and saving each have their own pending state, and `isReady` brings
 * together what must hold before a save.
 */
import {
  Alert,
  Button,
  Checkbox,
  Group,
  Loader,
  Popover,
  Select,
  Stack,
  Textarea,
  TextInput,
} from '@mantine/core';
import { IconScan, IconSettings, IconTextScan2 } from '@tabler/icons-react';
import { useMutation } from '@tanstack/react-query';
import { type FormEvent, type KeyboardEvent, type ReactNode, use, useId, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { localDay } from '#shared/dates.ts';
import { fullName, joined } from '#shared/documents/people.ts';
import { notifyError, notifySuccess, notifyWarning } from '../data/notifications.ts';
import { makeRequest, WindowDoctor } from '../data/operations.ts';
import { incomingDocumentActions } from '../files/extension-points.ts';
import { useFileLabels } from '../files/labels.ts';
import { usePatient } from '../patients/current-patient.ts';
import { PatientPicker } from '../patients/search/patient-picker.tsx';
import { Slots } from '../shell/extensions.tsx';
import { DateField } from '../ui/forms/date-field.tsx';
import { Dialog, DialogCloseButton } from '../ui/pages/dialog.tsx';
import { Empty, Failed } from '../ui/pages/states.tsx';
import { useOcr } from './ocr.tsx';
import { PageList } from './page-list.tsx';
import { ScannerSettingsFields } from './scanner-settings.tsx';
import { firstAttempt, type ScanForm, saveScannedPdf, useScan } from './use-scan.ts';

interface Props {
  /** Null for a standalone scan, whose patient is chosen in the dialog or later. */
  patientId: number | null;
  /**
   * If set, neither `ScanFields` nor the button for recognition is drawn, so apart from the title
   * the form is saved with its initial values.
   */
  taskSave?: TaskSave;
  onClose(): void;
}

/** Makes a standalone scan into more than a document. */
export interface TaskSave {
  /** In place of the document's own fields. */
  fields: ReactNode;
  saveLabel: string;
  discardLabel: string;
  /**
   * Only `false` blocks the save button; without a `taskSave` this condition doesn't count.
   */
  canSave: boolean;
  /**
   * Gets the number of pages at the moment of saving. Its result replaces `form.title`.
   */
  titleOf(pages: number): string;
  /** Called once the document is stored. The dialog then closes, whatever comes of it. */
  onStored(fileId: number): Promise<void>;
}

export function ScannerModal({ patientId, taskSave, onClose }: Props) {
  const { t } = useTranslation();
  const doctor = use(WindowDoctor);
  const patient = usePatient(patientId).data;
  const { pageIds, setPageIds, scan } = useScan();
  // Goes by the prop and not by the form, so the patient picker stays after a patient has been
  // chosen.
  const isStandalone = patientId === null;
  // The prop gives only the initial patient; later choices live in the form alone. The date starts
  // as today.
  const [form, setForm] = useState<ScanForm>({
    ...{ patientId, title: '', description: '', content: '' },
    ...{ date: localDay(), contentType: null, markAsRead: false },
  });
  // Kept in state so that each save from this dialog gets the same value, also when the user tries
  // again after an error.
  const [attempts] = useState(firstAttempt);
  // Recognition fills gaps and doesn't overwrite what was entered: with the title 'Radio' typed, a
  // recognized 'Compte rendu' is dropped, while an empty title takes it. The patient is kept
  // likewise, by `??`, as null is its empty value. Only `content` is replaced each time. The
  // updater works on the newest form, since the user may type while the recognition runs.
  const ocr = useOcr(
    () => makeRequest('recognize-scan', { pageIds }, doctor),
    (result) =>
      setForm((now) => ({
        ...now,
        content: result.text,
        title: now.title || result.title.trim(),
        description: now.description || (result.conclusion ?? ''),
        patientId: now.patientId ?? result.patientId,
      })),
  );
  const save = useMutation({
    async mutationFn() {
      // With a task, even an empty string from `titleOf` is used, as `??` falls back only on null
      // and undefined.
      const title = taskSave?.titleOf(pageIds.length) ?? form.title;
      const saved = await saveScannedPdf(pageIds, { ...form, title }, isStandalone, attempts, doctor);
      // Has to come after the save, whose answer supplies the file's id. The mutation stays
      // pending until this settles, so the dialog stays busy as well.
      await taskSave?.onStored(saved.fileId);
      return saved;
    },
    onSuccess({ isTextLost }) {
      // A task closes the dialog without a notice from here.
      if (taskSave) return onClose();
      // The document is stored in either case, so the dialog closes after the warning too.
      if (isTextLost)
        notifyWarning(t('scannerModal.textLost', 'Le scan est enregistré, mais sans son texte reconnu.'));
      else notifySuccess(t('scannerModal.saved', 'Le scan est enregistré.'));
      onClose();
    },
    onError: notifyError,
  });
  // Also governs the button for recognition. `ocr.isRunning` includes the time in which the
  // agreement is open, so nothing can be saved while a recognition may still follow.
  const isReady = pageIds.length > 0 && !scan.isPending && !ocr.isRunning && taskSave?.canSave !== false;
  // Checks again for itself, because it is called by the form's submit event as well as by a
  // click. A second call during a save does nothing.
  const submit = () => isReady && !save.isPending && save.mutate();
  // The save button lies outside the form and is tied to it by this id. With a `taskSave` there is
  // no such form, so the button calls `submit` directly.
  const formId = useId();

  // `PageList` is drawn in every state of the scan, below any error, alert or loader, so the pages
  // already there stay in sight while more are added.
  return (
    <Dialog
      size="wide"
      title={joined(
        ' — ',
        t('historyColumn.scanDocument', 'Scanner un document'),
        patient && fullName(patient),
      )}
      isChanged={pageIds.length > 0}
      isBusy={save.isPending}
      onClose={onClose}
    >
      <Group align="stretch" wrap="nowrap" gap="lg">
        <Stack flex={1} miw={0} h="60vh" style={{ overflowY: 'auto' }}>
          {scan.error && (
            <>
              <Failed error={scan.error} retry={() => scan.mutate()} />
              <ScannerSettingsFields autoSelectDevice={false} />
            </>
          )}
          {scan.data?.isComplete === false && (
            <Alert color="yellow" role="alert" flex="none">
              {t(
                'scannerModal.incomplete',
                'Le scan s’est interrompu. Vérifiez les pages, puis scannez celles qui manquent.',
              )}
            </Alert>
          )}
          {scan.isPending && (
            <Empty action={<Loader size="sm" />}>{t('scannerModal.scanning', 'Scan en cours…')}</Empty>
          )}
          <PageList pageIds={pageIds} onChange={setPageIds} />
        </Stack>
        <Stack w="22rem" gap="sm">
          {taskSave?.fields ?? (
            <ScanFields
              {...{ formId, form, isStandalone }}
              onChange={(changes) => setForm((now) => ({ ...now, ...changes }))}
              onSubmit={submit}
            />
          )}
        </Stack>
      </Group>
      <Group gap="sm" mt="lg">
        <Button
          variant="default"
          leftSection={<IconScan size={16} />}
          disabled={scan.isPending || save.isPending}
          onClick={() => scan.mutate()}
        >
          {t('scannerModal.more', 'Ajouter des pages')}
        </Button>
        <Popover width={240} position="top" withArrow trapFocus>
          <Popover.Target>
            <Button variant="default" leftSection={<IconSettings size={16} />} disabled={scan.isPending}>
              {t('scannerModal.settings', 'Réglages du scanner')}
            </Button>
          </Popover.Target>
          <Popover.Dropdown>
            <Stack gap="xs">
              <ScannerSettingsFields />
            </Stack>
          </Popover.Dropdown>
        </Popover>
        {taskSave ? (
          <DialogCloseButton variant="default" ml="auto" disabled={save.isPending}>
            {taskSave.discardLabel}
          </DialogCloseButton>
        ) : (
          <Button
            variant="default"
            mr="auto"
            leftSection={<IconTextScan2 size={16} />}
            disabled={!isReady}
            loading={ocr.isRunning}
            onClick={ocr.start}
          >
            {ocr.label}
          </Button>
        )}
        <Button
          {...(taskSave ? { onClick: submit } : { type: 'submit', form: formId })}
          disabled={!isReady}
          loading={save.isPending}
        >
          {taskSave?.saveLabel ?? t('historyColumn.save', 'Enregistrer')}
        </Button>
      </Group>
      {ocr.agreement}
    </Dialog>
  );
}

interface FieldsProps {
  formId: string;
  form: ScanForm;
  isStandalone: boolean;
  /**
   * Gets only the fields that change; the dialog merges them into its newest form.
   */
  onChange(changes: Partial<ScanForm>): void;
  onSubmit(): void;
}

/**
 * Draws the document's fields without keeping their values. The patient, the actions for incoming
 * documents and the box for 'read' appear only in a standalone scan, the recognized text only
 * while there is some. A cleared type gives `Number(null)`, which is 0, and so is stored as null.
 */
function ScanFields({ formId, form, isStandalone, onChange, onSubmit }: FieldsProps) {
  const { t } = useTranslation();
  const { labels } = useFileLabels();
  // While the picker is open, the actions beside it get null instead of the patient chosen before,
  // so they don't act on a choice that is just being changed.
  const [isPatientOpen, setPatientOpen] = useState(false);
  // Gives a text field its value and its handler. The key is limited to the three fields that hold
  // plain strings, and the loose event type fits an input and a textarea alike.
  const typed = (key: 'title' | 'description' | 'content') => ({
    value: form[key],
    onChange: ({ currentTarget }: { currentTarget: { value: string } }) =>
      onChange({ [key]: currentTarget.value }),
  });
  const submit = (event: FormEvent) => {
    // React events bubble from a dialog that a button here has opened.
    if (event.target !== event.currentTarget) return;
    // Without this the browser would submit the form itself and load a page anew. It comes after
    // the test above, so a form in a nested dialog keeps its own handling.
    event.preventDefault();
    onSubmit();
  };
  // Whoever hasn't chosen a patient yet, or is about to type the title, isn't done.
  const keepOpen = (event: KeyboardEvent) => {
    const { currentTarget, key, target } = event;
    // Enter in an input normally submits the form. That remains so in the title, while in the
    // other inputs, such as the date, it is stopped. A textarea isn't an `HTMLInputElement`, so
    // Enter still starts a new line there.
    const isOther = target instanceof HTMLInputElement && target.name !== 'title';
    // `contains` looks at the DOM, whereas React also passes on events from portals. An input in a
    // dialog opened from here is thus left alone.
    if (key === 'Enter' && isOther && currentTarget.contains(target)) event.preventDefault();
  };
  return (
    <Stack component="form" gap="sm" id={formId} onSubmit={submit} onKeyDown={keepOpen}>
      {isStandalone && (
        <>
          <PatientPicker
            data-autofocus
            keepsText
            label={t('notificationsPage.searchPatient', 'Rechercher le patient')}
            value={form.patientId}
            onChange={(patientId) => onChange({ patientId })}
            onOpen={setPatientOpen}
          />
          <Group gap="sm">
            <Slots
              point={incomingDocumentActions}
              props={{ patientId: isPatientOpen ? null : form.patientId }}
            />
          </Group>
        </>
      )}
      <TextInput
        data-autofocus
        name="title"
        label={t('notificationsPage.fileTitle', 'Titre')}
        maxLength={1000}
        {...typed('title')}
      />
      <Group grow gap="sm" align="start">
        <Select
          label={t('notificationsPage.fileLabel', 'Type')}
          data={labels.map(({ id, name }) => ({ value: String(id), label: name }))}
          value={form.contentType?.toString() ?? null}
          onChange={(id) => onChange({ contentType: Number(id) || null })}
        />
        <DateField
          means="lastOrSoon"
          label={t('scannerModal.date', 'Date')}
          value={form.date}
          onChange={(date) => onChange({ date })}
        />
      </Group>
      <Textarea
        label={t('notificationsPage.fileNote', 'Note')}
        rows={2}
        maxLength={2000}
        {...typed('description')}
      />
      {form.content && (
        <Textarea label={t('notificationsPage.ocrText', 'Texte reconnu')} rows={5} {...typed('content')} />
      )}
      {isStandalone && (
        <Checkbox
          label={t('notificationsPage.read', 'Lu')}
          checked={form.markAsRead}
          onChange={({ currentTarget }) => onChange({ markAsRead: currentTarget.checked })}
        />
      )}
    </Stack>
  );
}
