/*
 * Exports a patient's file as PDF or Word, on an installation that holds the data. The patient
 * comes from the address or the picker; their data types are then loaded and offered with the
 * fixed sections as categories, all ticked at first. Starting the export sends the chosen sections
 * and type ids with a key under which the progress dialog follows the work. The result stays above
 * the choices and says where the files went and what is missing from them.
 */
import { Alert, Button, Group, Text } from '@mantine/core';
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useSearchParams } from 'react-router';
import { dossierSectionKeys } from '#shared/files/dossier.ts';
import { formatMatricule } from '#shared/patients/matricule.ts';
import { Refusal } from '../data/bridge.ts';
import { notifyError, notifySuccess, notifyWarning } from '../data/notifications.ts';
import { type AnswerOf, useAction, useAnswer } from '../data/operations.ts';
import { refusalText } from '../data/refusals.ts';
import { colon, text } from '../data/text.ts';
import { usePatient } from '../patients/current-patient.ts';
import { PatientPicker } from '../patients/search/patient-picker.tsx';
import { useInstallation } from '../shell/context.ts';
import { holdsData } from '../shell/page.ts';
import { SegmentedControl } from '../ui/forms/segmented-control.tsx';
import { Dialog } from '../ui/pages/dialog.tsx';
import { SettingsPage } from '../ui/pages/layouts.tsx';
import { MainAction } from '../ui/pages/main-action.tsx';
import { Section } from '../ui/pages/section.tsx';
import { Answered, Empty } from '../ui/pages/states.tsx';
import { WorkProgress } from '../ui/pages/work-progress.tsx';
import { CategoryCheckboxes, categoryGroups } from './categories.tsx';

/**
 * The texts for the steps of the export, handed to `WorkProgress` together with the work's key.
 */
const steps = {
  sections: text('dossier.steps.sections', 'Mise en page des documents'),
  saving: text('dossier.steps.saving', 'Choisissez où enregistrer'),
  files: text('dossier.steps.files', 'Copie des fichiers'),
};

export function PatientDossierExportPage() {
  const { t } = useTranslation();
  return (
    <SettingsPage>
      {!holdsData(useInstallation()) ? (
        <Empty>
          {t(
            'dossier.serverOnly',
            'Cette page est disponible uniquement en mode serveur (sur la machine du médecin).',
          )}
        </Empty>
      ) : (
        <PatientChoice />
      )}
    </SettingsPage>
  );
}

function PatientChoice() {
  const { t } = useTranslation();
  const [query, setQuery] = useSearchParams();
  // Without the parameter this is `Number(null)`, which is 0, and a word gives NaN. Both become
  // null below, as do "-4" and "1.5", while "12" gives patient 12.
  const asked = Number(query.get('patientId'));
  const linkedId = Number.isInteger(asked) && asked > 0 ? asked : null;
  // On a busy computer, the address follows the choice only after the next click.
  const [patientId, setPatientId] = useState(linkedId);
  // Takes over a patient when the address changes by other means, such as a link. After a choice
  // in the picker it sets the same id again, which changes nothing.
  useEffect(() => setPatientId(linkedId), [linkedId]);
  const [isOpen, setOpen] = useState(false);
  // Asks for no patient while the picker is open, so the number of the previous patient doesn't
  // stand under another name.
  const patient = usePatient(isOpen ? null : patientId).data;
  return (
    <>
      <Section title={t('dossier.patient', 'Patient')}>
        <PatientPicker
          aria-label={t('dossier.choosePatient', 'Sélectionner un patient')}
          autoFocus={patientId === null}
          keepsText
          value={patientId}
          onChange={(id) => {
            // Emptying the field keeps the last patient instead of discarding the choices made for
            // them.
            if (!id) return;
            // Set directly as well as through the address, so that the next click already acts on
            // the new patient.
            setPatientId(id);
            // Replaces the history entry, so going back leaves the page and doesn't step through
            // the patients chosen before.
            setQuery({ patientId: String(id) }, { replace: true });
          }}
          onOpen={setOpen}
        />
        <Text c="dimmed">
          {patient
            ? !patient.no_matricule && formatMatricule(patient.matricule)
            : t('dossier.noPatient', 'Aucun patient sélectionné.')}
        </Text>
      </Section>
      {patientId !== null && <LoadedChoices key={patientId} {...{ patientId, isOpen }} />}
    </>
  );
}

interface ChosenPatient {
  patientId: number;
  /** Another name stands in the field. */
  isOpen: boolean;
}

/**
 * The caller keys this by the patient's id. Another patient therefore starts with all categories
 * ticked, PDF as the format and no earlier result on screen.
 */
function LoadedChoices(patient: ChosenPatient) {
  return (
    <Answered by={useAnswer('get-patient-aggregate-fixed-data', { patientId: patient.patientId })}>
      {(types) => <Choices {...patient} types={types} />}
    </Answered>
  );
}

function Choices({
  patientId,
  isOpen,
  types,
}: ChosenPatient & { types: AnswerOf<'get-patient-aggregate-fixed-data'> }) {
  const { t } = useTranslation();
  const [format, setFormat] = useState<'pdf' | 'docx'>('pdf');
  // Holds what was excluded, not what was chosen, so everything starts ticked without a list to
  // fill first. It also survives a change of format: a PDF-only section drops out under Word and
  // is ticked again on return to PDF, unless it was unticked by hand.
  const [unticked, setUnticked] = useState<string[]>([]);
  const isWord = format === 'docx';
  const groups = categoryGroups(t, types.fixedDataTypes, types.consultationDataTypes);
  const all = groups.flatMap(({ categories }) => categories);
  // With "fixed:3" unticked and Word chosen, this leaves out that key and all PDF-only sections.
  // It is what the boxes show, what the export sends and what enables the button.
  const chosen = all
    .filter(({ key, isPdfOnly }) => !unticked.includes(key) && !(isWord && isPdfOnly))
    .map(({ key }) => key);
  const toggle = (key: string) =>
    setUnticked(unticked.includes(key) ? unticked.filter((each) => each !== key) : [...unticked, key]);

  // An export that finished with gaps gets a warning instead of a success. Cancelling the choice
  // of where to save arrives as a refusal, and is reported as a warning because nothing failed.
  const exporting = useAction('export-patient-dossier', {
    onSuccess: (outcome) =>
      isWhole(outcome)
        ? notifySuccess(t('dossier.done', 'Export terminé'))
        : notifyWarning(t('dossier.partly', 'L’export est terminé, mais incomplet.')),
    onError: (error) =>
      error instanceof Refusal && error.code === 'cancelled'
        ? notifyWarning(t('dossier.cancelled', 'Le dossier n’a pas été enregistré.'))
        : notifyError(error),
  });
  // Turns chosen keys back into ids: for types 3 and 7 with only "fixed:7" chosen, the prefix
  // "fixed" gives [7].
  const idsOf = (prefix: string, list: { id: number }[]) =>
    list.map(({ id }) => id).filter((id) => chosen.includes(`${prefix}:${id}`));
  // Each run gets a fresh key, so its progress can't be mixed up with an earlier run's. The
  // sections are sent in the order of `dossierSectionKeys`, whatever the order of ticking.
  const start = () =>
    exporting.mutate({
      workKey: crypto.randomUUID(),
      patientId,
      format,
      sections: dossierSectionKeys.filter((key) => chosen.includes(key)),
      fixedTypes: idsOf('fixed', types.fixedDataTypes),
      consultationTypes: idsOf('consultation', types.consultationDataTypes),
    });

  // The outcome and the progress read the format and key from the mutation's own variables.
  // Switching the format after an export thus doesn't relabel its result.
  return (
    <>
      {exporting.data && <Outcome outcome={exporting.data} isWord={exporting.variables.format === 'docx'} />}
      <Section title={t('dossier.format', 'Format')}>
        <SegmentedControl
          w="fit-content"
          value={format}
          onChange={(value) => setFormat(value === 'docx' ? value : 'pdf')}
          data={[
            { value: 'pdf', label: 'PDF' },
            { value: 'docx', label: 'Word' },
          ]}
        />
      </Section>
      <Section wide title={t('dossier.categories', 'Catégories à exporter')}>
        <Group gap="sm">
          <Button size="xs" variant="default" onClick={() => setUnticked([])}>
            {t('dossier.all', 'Tout sélectionner')}
          </Button>
          <Button size="xs" variant="default" onClick={() => setUnticked(all.map(({ key }) => key))}>
            {t('dossier.none', 'Tout désélectionner')}
          </Button>
        </Group>
        {groups.map((group) => (
          <CategoryCheckboxes key={group.title} {...group} {...{ isWord, chosen }} onToggle={toggle} />
        ))}
      </Section>
      <MainAction>
        <Button disabled={isOpen || !chosen.length} loading={exporting.isPending} onClick={start}>
          {t('dossier.export', 'Exporter le dossier')}
        </Button>
      </MainAction>
      {exporting.isPending && (
        <Dialog title={t('dossier.title', 'Export du dossier patient')}>
          <WorkProgress work={exporting.variables.workKey} steps={steps} />
        </Dialog>
      )}
    </>
  );
}

type Exported = AnswerOf<'export-patient-dossier'>;

/**
 * An export without an archive can still be whole. With one, no file may be missing and the
 * archive must not have been refused.
 */
const isWhole = ({ absent, archive }: Exported) =>
  !absent.length && !archive?.missing.length && !archive?.refusal;

/** Where the export went, and what it lacks. */
function Outcome({ outcome, isWord }: { outcome: Exported; isWord: boolean }) {
  const { t } = useTranslation();
  const { filePath, absent, archive } = outcome;
  // A line that doesn't apply is undefined, null or 0 and is filtered out before joining; the
  // alert's `pre-line` style keeps the breaks between the rest. A cancelled archive has its own
  // short text, while another refusal is explained after "ZIP", where the path would stand.
  const lines = [
    `${isWord ? 'Word' : 'PDF'}${colon()} ${filePath}`,
    archive?.refusal === 'cancelled'
      ? t('dossier.zipCancelled', 'ZIP annulé')
      : archive && `ZIP${colon()} ${archive.refusal ? refusalText(archive.refusal) : archive.filePath}`,
    archive?.missing.length &&
      t('dossier.missingFiles', 'Fichiers non inclus : {{names}}', { names: archive.missing.join(', ') }),
    absent.length &&
      t('dossier.absent', 'Absents du document (erreur de conversion) : {{names}}', {
        names: absent.join(', '),
      }),
    t(
      'dossier.neverIncluded',
      'Un export ne contient jamais les notes de l’en-tête, les PAI, les chartings parodontaux, les factures ni les visites des collègues.',
    ),
  ];
  return (
    <Alert
      my="md"
      color={isWhole(outcome) ? 'green' : 'yellow'}
      title={t('dossier.done', 'Export terminé')}
      style={{ whiteSpace: 'pre-line', overflowWrap: 'anywhere' }}
    >
      {lines.filter(Boolean).join('\n')}
    </Alert>
  );
}
