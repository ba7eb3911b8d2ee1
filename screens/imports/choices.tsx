/*
 * Collects the choices for an import in a single `ImportRequest` and sends it to 'review-import',
 * after which `onReviewed` takes over. `requestFor` makes the starting value from the export and
 * the last request, and `completed` then restricts it if an earlier import is being completed.
 * From there on the state in `Choices` is the only copy: each section receives it, or a value from
 * it, and reports changes that are merged into it. `Owners` edits the one doctor of an open
 * account, while `PracticeDoctors` edits the list for a whole practice.
 */
import {
  Alert,
  Badge,
  Button,
  Checkbox,
  NumberInput,
  Select,
  Stack,
  Switch,
  Table,
  Text,
} from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { printedDay } from '#shared/dates.ts';
import { formatNumber } from '../data/numbers.ts';
import { useAction } from '../data/operations.ts';
import { text } from '../data/text.ts';
import { useInstallation } from '../shell/context.ts';
import { SegmentedControl } from '../ui/forms/segmented-control.tsx';
import { fieldsOf } from '../ui/forms/use-fields.ts';
import { MainAction } from '../ui/pages/main-action.tsx';
import { Section } from '../ui/pages/section.tsx';
import { useRefusedWork, WorkProgress } from '../ui/pages/work-progress.tsx';
import { DocumentsDisk } from './documents-disk.tsx';
import {
  type Completion,
  categoryNames,
  type ImportRequest,
  type LoadedImport,
  ownAnswerHints,
  ownAnswerNames,
  ownChoiceNames,
  reviewSteps,
} from './names.ts';
import { PathField } from './path-field.tsx';
import { isReversed, PeriodFields } from './period-fields.tsx';
import { CardTexts, InvoiceIssuers } from './praxis/praxis-choices.tsx';

/** What is taken from the export, for whom, and what happens to patients who are here already. */
export function Choices({
  loaded,
  completion,
  onReviewed,
}: {
  loaded: LoadedImport;
  /**
   * Undefined for an ordinary import. When set, most sections are hidden, because `completed` has
   * fixed their answers.
   */
  completion: Completion | undefined;
  onReviewed(): void;
}) {
  const { t } = useTranslation();
  const { doctor } = useInstallation();
  // The initial value is computed once, at mount. Later changes of `loaded`, `doctor` or
  // `completion` don't reach the state, so another export needs a fresh mount.
  const [request, setRequest] = useState(() => completed(requestFor(loaded, doctor), completion));
  // Changes build on the latest state, so two of them before a render both take effect. The merge
  // is shallow: whoever changes `own` or `doctors` must pass the whole new value.
  const change = (changes: Partial<ImportRequest>) => setRequest((before) => ({ ...before, ...changes }));
  const field = fieldsOf(request, change);
  const review = useAction('review-import', {
    onError: useRefusedWork('import-review'),
    onSuccess: onReviewed,
  });
  const { isPractice, mode, own } = request;
  // A whole practice brings everything: there is no scope to choose.
  const ownChoices = Object.entries(loaded.ownChoices).filter(([name]) => !isPractice || name !== 'scope');
  // The source's extra sections, for invoice issuers and card texts, are meant for an ordinary
  // import into one account, not for a practice or a completion.
  const isPraxis = loaded.source === 'praxis' && !completion && !isPractice;
  // A next invoice number is asked for only with exactly one doctor, since the request has a
  // single field for it. With two doctors ticked, the field is hidden.
  const takesInvoices = loaded.hasInvoices && request.withInvoices && request.doctors.length === 1;
  // The check button at the end stays disabled while the request has no doctor or its period is
  // reversed. An empty choice of owners doesn't disable it.
  return (
    <>
      {(isPractice || loaded.owners.length > 0) && (!completion || completion.isOfOwners) && (
        <Section title={isPractice ? t('imports.doctors', 'Médecins') : t('imports.owners', 'Dossiers de')}>
          {isPractice ? (
            <PracticeDoctors loaded={loaded} request={request} onChange={change} />
          ) : (
            <Owners loaded={loaded} request={request} onChange={change} />
          )}
        </Section>
      )}
      <Section title={t('imports.what', 'Ce qui est importé')}>
        <PeriodFields period={request} onChange={change} />
        {!completion && (
          <Stack gap="md">
            {loaded.hasInvoices && (
              <Switch label={t('imports.withInvoices', 'Factures')} {...field('withInvoices')} />
            )}
            {ownChoices.map(([name, choice]) => {
              // A choice without an entry in `ownChoiceNames` is shown under its raw name, so it
              // can still be answered.
              const label = ownChoiceNames[name]
                ? t(ownChoiceNames[name].key, ownChoiceNames[name].french)
                : name;
              // The hint belongs to the answer that is selected now, so it changes with the
              // selection.
              const hint = ownAnswerHints[String(own[name])];
              // The other answers are spread in again because `change` would otherwise replace all
              // of `own` with this one.
              const set = (value: boolean | string) => change({ own: { ...own, [name]: value } });
              // The form of the offered choice decides the control: a boolean gives a switch, a
              // list gives a select. The select can't be cleared, which is why its value is taken
              // as non-null.
              return typeof choice === 'boolean' ? (
                <Switch
                  key={name}
                  label={label}
                  checked={own[name] === true}
                  onChange={(event) => set(event.currentTarget.checked)}
                />
              ) : (
                <Select
                  key={name}
                  allowDeselect={false}
                  label={label}
                  description={hint && t(hint.key, hint.french)}
                  data={choice.map((value) => ({
                    value,
                    label: ownAnswerNames[value]
                      ? t(ownAnswerNames[value].key, ownAnswerNames[value].french)
                      : value,
                  }))}
                  value={String(own[name])}
                  onChange={(value) => set(value!)}
                />
              );
            })}
          </Stack>
        )}
        {isPraxis && <InvoiceIssuers loaded={loaded} request={request} onChange={change} />}
        {!completion && takesInvoices && (
          <NumberInput
            min={2}
            allowDecimal={false}
            label={t('imports.invoiceStartNumber', 'Numéro de la prochaine facture')}
            description={t('imports.invoiceStartHint', 'Seulement si Vuzo doit continuer une numérotation.')}
            value={request.invoiceStartNumber ?? ''}
            onChange={(value) => change({ invoiceStartNumber: typeof value === 'number' ? value : null })}
          />
        )}
        <PathField
          orFile={loaded.source === 'gecamed'}
          label={t('imports.documentsFolder', 'Dossier des documents scannés')}
          description={
            loaded.form === 'database'
              ? t(
                  'gecamedDatabase.documentsHint',
                  'La base de données ne contient pas les documents : indiquez où Gecamed les garde, ou leur archive « .fileszip ».',
                )
              : t('imports.documentsHint', 'Vide : ils sont dans le dossier de l’export.')
          }
          value={request.documentsFolder ?? ''}
          onChange={(path) => change({ documentsFolder: path.trim() || null })}
        />
        <DocumentsDisk
          doctor={isPractice ? null : doctor}
          value={request.documentsDisk}
          onChange={(documentsDisk) => change({ documentsDisk })}
        />
      </Section>
      {isPraxis && <CardTexts request={request} onChange={change} />}
      {!isPractice && !completion && (
        <Section title={t('imports.existing', 'Patients déjà dans Vuzo')}>
          <SegmentedControl
            aria-label={t('imports.mode', 'Données déjà dans Vuzo')}
            data={[
              { value: 'add', label: t('imports.add', 'Ajouter à ce qui existe') },
              { value: 'replace', label: t('imports.replace', 'Tout remplacer') },
            ]}
            value={mode}
            onChange={(value) => change({ mode: value as ImportRequest['mode'] })}
          />
          {mode === 'replace' && (
            <Alert color="red">
              {t(
                'imports.replaceHint',
                'Les dossiers et les factures de ce médecin dans Vuzo sont d’abord supprimés. Vuzo en garde une copie, avec laquelle vous pouvez annuler l’import.',
              )}
            </Alert>
          )}
          <Select
            allowDeselect={false}
            label={t('imports.cards', 'Leurs coordonnées')}
            data={[
              { value: 'complete', label: t('imports.complete', 'Compléter ce qui est vide') },
              { value: 'update', label: t('imports.update', 'Remplacer par celles de l’export') },
              { value: 'keep', label: t('imports.keep', 'Ne rien changer') },
            ]}
            value={request.cards}
            onChange={(cards) => cards && change({ cards })}
          />
        </Section>
      )}
      <WorkProgress work="import-review" steps={reviewSteps} />
      <MainAction>
        <Button
          autoFocus
          disabled={!request.doctors.length || isReversed(request)}
          loading={review.isPending}
          onClick={() => review.mutate({ request })}
        >
          {t('imports.check', 'Vérifier l’import')}
        </Button>
      </MainAction>
    </>
  );
}

/** Nothing that is here changes, and nobody's records come whom the completion isn't about. */
const completed = (request: ImportRequest, completion: Completion | undefined): ImportRequest =>
  completion
    ? {
        ...request,
        mode: 'add',
        cards: 'keep',
        withInvoices: completion.withInvoices,
        invoiceStartNumber: null,
        doctors: request.doctors.map((each) => (completion.isOfOwners ? each : { ...each, ownerIds: [] })),
        own: { ...request.own, scope: completion.scope },
      }
    : request;

/** Whether these choices are for the open account or, without one, for the whole practice. */
export const isOfAccount = ({ doctors, isPractice }: ImportRequest, doctor: string | null): boolean =>
  doctor ? !isPractice && doctors[0]?.doctor === doctor : isPractice;

/** Begins with what was chosen last, unless that was for another account. */
function requestFor(loaded: LoadedImport, doctor: string | null): ImportRequest {
  // There are three outcomes: the fresh request, the last one with its doctors checked, or a mix
  // of both when the last one had a different scope.
  const last = loaded.lastRequest;
  const first = firstRequest(loaded, doctor);
  // Another account's request would bring the wrong owners and doctors, so nothing of it is
  // reused.
  if (!last || !isOfAccount(last, doctor)) return first;
  // The last import may have completed an earlier one, which says nothing about whose records come next, and what of them.
  const wasOfNobody = last.doctors.every(({ ownerIds }) => !ownerIds.length);
  // A completion that isn't about owners leaves each `ownerIds` empty, so the owners are preset
  // from the export again. A last request without any doctors ends up here too, because `every` is
  // true for an empty list.
  const doctors = wasOfNobody ? first.doctors : last.doctors;
  // If the export offers no scope and the last request had none, both sides are undefined and
  // count as alike.
  const isLikeFirst = last.own.scope === first.own.scope;
  // With a review at hand, or the usual scope, the last choices are kept in full, including mode,
  // period and invoices.
  if (loaded.review || isLikeFirst) return { ...last, doctors };
  // The other own answers survive and only the scope goes back to the default. If the export
  // offers no scope, the spread of `false` adds nothing.
  const own = { ...last.own, ...('scope' in first.own && { scope: first.own.scope }) };
  // Mode, cards, period and invoice settings start afresh here, since a completion had fixed
  // several of them. The documents folder stays as it was entered.
  return { ...first, doctors, documentsFolder: last.documentsFolder, own };
}

function firstRequest(
  { owners, doctors, ownChoices, hasInvoices }: LoadedImport,
  doctor: string | null,
): ImportRequest {
  // With owners coded A1 and B2, doctor A1 starts with the first owner only. Doctor C3 matches
  // nobody, so both owners are preselected below, and `Owners` shows its warning. For a whole
  // practice this list isn't used.
  const own = owners.filter(({ providerCode }) => providerCode === doctor).map(({ id }) => id);
  // The defaults add and complete but replace nothing. A list choice starts with its first value,
  // so the order in the export's answer matters: `['all', 'some']` starts as 'all', while a
  // boolean choice starts as it was sent.
  return {
    mode: 'add',
    cards: 'complete',
    isPractice: !doctor,
    doctors: doctor
      ? [{ doctor, ownerIds: own.length ? own : owners.map(({ id }) => id), isArchived: false }]
      : doctors.map(({ doctor: code, ownerIds, isArchived }) => ({ doctor: code, ownerIds, isArchived })),
    from: null,
    until: null,
    withInvoices: hasInvoices,
    documentsFolder: null,
    documentsDisk: null,
    invoiceStartNumber: null,
    own: Object.fromEntries(
      Object.entries(ownChoices).map(([name, choice]) => [
        name,
        typeof choice === 'boolean' ? choice : choice[0]!,
      ]),
    ),
  };
}

/**
 * Shared by `Owners` and `PracticeDoctors`. Neither keeps a state of its own: what they show comes
 * from `request`, and changes go back through `onChange`.
 */
interface OwnersProps {
  loaded: LoadedImport;
  request: ImportRequest;
  onChange(changes: Partial<ImportRequest>): void;
}

/** The users of the other program whose records go to the open doctor. */
function Owners({ loaded: { owners }, request, onChange }: OwnersProps) {
  const { t } = useTranslation();
  // An account's request has one doctor. The change below writes back a list of just this one, so
  // using this component for a practice would drop the other doctors.
  const [target] = request.doctors;
  if (!target) return null;
  // Owners without a code are left out. If none has a code, the list is empty and the warning
  // stays away, because there is nothing to compare with.
  const codes = owners.flatMap(({ providerCode }) => providerCode ?? []);
  // Unticking everybody is allowed and means everybody. The group's `error` is used to make that
  // visible and doesn't block the check.
  return (
    <>
      {codes.length > 0 && !codes.includes(target.doctor) && (
        <Alert color="yellow">
          {t(
            'imports.noOwnerMatches',
            'Aucun médecin de cet export n’a le code prestataire {{code}} de ce compte. Cochez ceux dont les dossiers sont pour lui.',
            { code: target.doctor },
          )}
        </Alert>
      )}
      <Checkbox.Group
        aria-label={t('imports.owners', 'Dossiers de')}
        value={[...target.ownerIds]}
        onChange={(ownerIds) => onChange({ doctors: [{ ...target, ownerIds }] })}
        error={
          target.ownerIds.length
            ? null
            : t('imports.everybody', 'Sans choix, les dossiers de tous les médecins sont importés.')
        }
      >
        <Stack gap="sm">
          {owners.map(({ id, name, providerCode, people, lastRecordAt }) => (
            <Checkbox
              key={id}
              value={id}
              label={name}
              description={[
                providerCode,
                t('imports.ofPatients', {
                  defaultValue_one: '{{count}} patient',
                  defaultValue_other: '{{count}} patients',
                  count: people,
                }),
                lastRecordAt &&
                  t('imports.lastRecord', 'dernier élément le {{day}}', { day: printedDay(lastRecordAt) }),
              ]
                .filter(Boolean)
                .join(' · ')}
            />
          ))}
        </Stack>
      </Checkbox.Group>
    </>
  );
}

/** The doctors whom the import creates, or to whom it adds. */
function PracticeDoctors({ loaded: { doctors, owners }, request, onChange }: OwnersProps) {
  const { t } = useTranslation();
  // Owners who belong to none of the listed doctors. They can't be ticked and are only named below
  // the table.
  const others = owners.filter(({ id }) => !doctors.some(({ ownerIds }) => ownerIds.includes(id)));
  // Finds a doctor's current choice by his code; a code that isn't in the map isn't ticked.
  const chosen = new Map(request.doctors.map((each) => [String(each.doctor), each]));
  // The list is rebuilt in the order of the export's doctors, whatever the order of the clicks. A
  // doctor who was in the request but isn't in this export drops out at the first change.
  const choose = (doctor: (typeof doctors)[0], changes: { isTaken?: boolean; isArchived?: boolean }) =>
    onChange({
      doctors: doctors.flatMap(({ doctor: code, ownerIds, isArchived }) => {
        const before = chosen.get(code);
        // Other doctors keep their entry unchanged, or stay out if they weren't ticked.
        if (code !== doctor.doctor) return before ?? [];
        // A change of the archived switch brings no `isTaken`, which counts as true. Only an
        // explicit false removes the doctor.
        if (!(changes.isTaken ?? true)) return [];
        // The new value wins, then the earlier choice, then the export's. Unticking removes the
        // entry, so after ticking again the archived state is the export's once more and an
        // earlier change to it is lost.
        return { doctor: code, ownerIds, isArchived: changes.isArchived ?? before?.isArchived ?? isArchived };
      }),
    });
  // Without doctors the table would be empty and nothing could be ticked, so the reason is shown
  // instead.
  if (!doctors.length)
    return (
      <Alert color="red">
        {t(
          'imports.noDoctor',
          'Cet export ne contient aucun médecin avec un code prestataire : Vuzo ne peut pas les créer.',
        )}
      </Alert>
    );
  // The switch for archiving works only for a ticked doctor who isn't here yet; one who is here
  // keeps the state shown. What happens to the others' notes is explained only when there is more
  // than one doctor.
  return (
    <>
      <Text>
        {t(
          'imports.doctorsHint',
          'Vuzo crée les médecins cochés, chacun avec ses patients et ce qu’il a noté.',
        )}{' '}
        {doctors.length > 1 &&
          t(
            'imports.othersHint',
            'Ce que les autres ont noté ne vient pas ; leurs patients vont à un médecin coché qui les a vus, sinon ils ne viennent pas.',
          )}
      </Text>
      <Table>
        <Table.Thead>
          <Table.Tr>
            <Table.Th>{t('imports.doctor', 'Médecin')}</Table.Th>
            <Table.Th>{t('imports.providerCode', 'Code prestataire')}</Table.Th>
            {counted.map(([key, label]) => (
              <Table.Th key={key} ta="end">
                {t(label.key, label.french)}
              </Table.Th>
            ))}
            <Table.Th>{t('imports.archived', 'Archivé')}</Table.Th>
          </Table.Tr>
        </Table.Thead>
        <Table.Tbody>
          {doctors.map((doctor) => (
            <Table.Tr key={doctor.doctor}>
              <Table.Td style={{ whiteSpace: 'nowrap' }}>
                <Checkbox
                  label={doctor.name}
                  checked={chosen.has(doctor.doctor)}
                  onChange={(event) => choose(doctor, { isTaken: event.currentTarget.checked })}
                />
                {doctor.isHere && <Badge>{t('imports.isHere', 'Déjà dans Vuzo')}</Badge>}
              </Table.Td>
              <Table.Td>{doctor.doctor}</Table.Td>
              {counted.map(([key]) => (
                <Table.Td key={key} ta="end">
                  {formatNumber(doctor[key])}
                </Table.Td>
              ))}
              <Table.Td>
                <Switch
                  aria-label={t('imports.archivedDoctor', '{{name}} : archivé', { name: doctor.name })}
                  disabled={!chosen.has(doctor.doctor) || doctor.isHere}
                  checked={chosen.get(doctor.doctor)?.isArchived ?? doctor.isArchived}
                  onChange={(event) => choose(doctor, { isArchived: event.currentTarget.checked })}
                />
              </Table.Td>
            </Table.Tr>
          ))}
        </Table.Tbody>
      </Table>
      {others.length > 0 && (
        <Text c="dimmed">
          {t(
            'imports.withoutCode',
            'Sans code prestataire, ils ne sont pas créés, et ce qu’ils ont noté va au médecin du patient : {{names}}.',
            { names: others.map(({ name }) => name).join(', ') },
          )}
        </Text>
      )}
    </>
  );
}

/**
 * Headings and cells both run over this list, so a new entry adds a complete column. `as const`
 * keeps the keys literal, which lets `doctor[key]` be checked as a field of the doctor. It may
 * stand below its use because it is read only when the table is drawn.
 */
const counted = [
  ['people', categoryNames.patients],
  ['visits', categoryNames.consultations],
  ['documents', text('imports.documents', 'Documents')],
  ['invoices', categoryNames.invoices],
] as const;
