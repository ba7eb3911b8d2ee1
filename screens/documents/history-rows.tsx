import i18next, { type TFunction } from 'i18next';
import { isCertificateKind } from '#shared/cns/certificates.ts';
import { printedDay } from '#shared/dates.ts';
import type { Field, FormState } from '#shared/documents/forms/form-def.ts';
import { activeState, type KindForm, readState } from '#shared/documents/forms/form-state.ts';
import { loadForm } from '#shared/documents/forms/load-form.ts';
import type { DocumentKind } from '#shared/documents/kinds/kinds.ts';
import { canUpdate, type RowOf, type Transmission } from '#shared/documents/records/row-of.ts';
import type { DocumentRow } from '#shared/records/aggregate.ts';
import { recordKinds } from '#shared/records/kinds.ts';
import { useRequest } from '../data/operations.ts';
import { ExplainedError } from '../data/refusals.ts';
import { useOpenForm } from '../record/forms/use-forms.ts';
import type { HistoryLine, HistoryRows } from '../record/history/history-kind.ts';
import { Slots } from '../shell/extensions.tsx';
import { documentScreens, screenOf } from './kinds.ts';
import { operationNames } from './operation-names.ts';
import { certificateDialogs } from './transmission-points.ts';

interface StoredDocument {
  kind: DocumentKind;
  row: DocumentRow & Partial<Transmission>;
}

/** The history rows of all record documents. Their lines come from the forms' field lists. */
export async function loadDocumentRows(): Promise<HistoryRows<StoredDocument>> {
  const forms = await Promise.all(documentScreens.map(({ kind }) => loadForm(kind)));
  return {
    entries: (history, { t }) =>
      forms.flatMap((form) => {
        const { kind } = form;
        const { label, category } = screenOf[kind];
        return history[recordKinds[kind].member].map((row: StoredDocument['row']) => ({
          key: `${kind}-${row.id}`,
          date: row.created_at,
          categories: [category],
          title: t(label.key, label.french),
          marks: marksOf(row, t),
          isLocked: !canUpdate(row),
          lines: () => linesOf(form, row, t),
          record: { kind, row },
        }));
      }),
    useActions,
  };
}

const useActions: HistoryRows<StoredDocument>['useActions'] = ({ record: { kind, row }, origin }, host) => {
  const request = useRequest();
  const openForm = useOpenForm(host.patientId);
  const { displayKey } = screenOf[kind];
  const { id, patient_id: patientId } = row;
  const dialog = (action: 'revoke' | 'check', isOffered: unknown) =>
    isOffered && isCertificateKind(kind)
      ? () =>
          host.openDialog((onClose) => (
            <Slots point={certificateDialogs} props={{ action, kind, row, onClose }} />
          ))
      : undefined;
  return {
    checkCnsTransmission: dialog('check', row.cns_send_status),
    revoke: dialog('revoke', row.sent_at && row.identifiant_externe_document && !row.revoked_at),
    copy: () => openForm(displayKey, origin ? { initialData: row } : { id }),
    edit: () => openForm(displayKey, { id, isUpdate: true }),
    async print() {
      // A colleague's document bears the colleague's name, and the patient as that database has him.
      const [context, { RecordPrintModal }] = await Promise.all([
        origin
          ? request('get-document-context-for-doctor', { doctorCode: origin.doctorCode, patientId })
          : request('get-document-context', { patientId }),
        import('./print/record-print-modal.tsx'),
      ]);
      host.openDialog((close) => (
        <RecordPrintModal
          {...{ kind, id, context }}
          row={row as RowOf<DocumentKind>}
          isColleagues={!!origin}
          onDone={close}
          onClose={close}
        />
      ));
    },
    async delete() {
      if ((await request(operationNames(kind).remove, { id })).changes) return;
      throw new ExplainedError(
        i18next.t(
          'documentEdit.notDeleted',
          'Le document n’a pas été supprimé : il a été transmis à la CNS ou n’existe plus.',
        ),
      );
    },
  };
};

function marksOf({ sent_at, revoked_at, cns_send_status }: Partial<Transmission>, t: TFunction): string[] {
  if (revoked_at) return [t('cnsTransmission.revoked', 'Annulé')];
  if (sent_at) return [t('cnsTransmission.sent', 'Envoyé')];
  if (!cns_send_status) return [];
  const states = {
    sending: t('cnsTransmission.statusSending', 'Transmission CNS en cours'),
    unknown: t('cnsTransmission.statusUnknown', 'Envoi CNS non confirmé'),
    accepted: t('cnsTransmission.statusAccepted', 'Reçu par la CNS, enregistrement à terminer'),
  };
  return [states[cns_send_status]];
}

/** One line with the fields that sum the document up, then its other texts for the search. */
function linesOf(form: KindForm, row: DocumentRow, t: TFunction): HistoryLine[] {
  if (recordKinds[form.kind].storage === 'json' && !row.data) {
    return [{ text: t('documentEdit.unreadable', 'Le contenu de ce document est illisible.') }];
  }
  // What wasn't stored must not show as a new form's default.
  const fields = form.fields.map(({ initial: _, ...field }) => field);
  const state = activeState(form, readState({ ...form, fields }, row, { now: new Date() }));
  const filled = filledFields(fields, state);
  const summary = filled.flatMap(({ field, value }) => (field.inHistory ? phraseOf(field, value, t) : []));
  const searched = filled.filter(({ field }) => !field.inHistory && ['text', 'area'].includes(field.type));
  return [
    ...(summary.length ? [{ text: summary.join(' · ') }] : []),
    ...searched.map(({ field: { label }, value }) => ({
      label: t(label.key, label.french),
      text: value,
      isHidden: true,
    })),
  ];
}

const filledFields = (fields: readonly Field[], state: FormState): { field: Field; value: string }[] =>
  fields.flatMap((field) => {
    const value = state[field.name];
    if (Array.isArray(value)) return value.flatMap((item) => filledFields(field.item?.fields ?? [], item));
    return value ? { field, value: String(value) } : [];
  });

function phraseOf({ type, label, options }: Field, value: string, t: TFunction): string {
  const named = options?.find((option) => option.value === value)?.label ?? label;
  const name = t(named.key, named.french).replace(/ \(.*\)$/, '');
  if (type === 'flag' || type === 'choice') return name;
  return type === 'area' ? value : `${name} ${type === 'day' ? printedDay(value) : value}`;
}
