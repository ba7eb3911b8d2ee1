/*
 * Shows the documents of one patient, grouped by kind, and hands the ticked ones over as
 * attachments. The groups come from a single request; the left side selects one of them, while
 * typed words search through all of them at once. Ticks are kept apart from what is listed, so
 * they outlast a change of group or search. Nothing is attached until the button at the bottom
 * passes the whole choice on, and closing the dialog is left to the caller.
 */
import { Button, Checkbox, Group, NavLink, ScrollArea, Stack, TextInput } from '@mantine/core';
import { type ReactNode, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { printedDay } from '#shared/dates.ts';
import { joined } from '#shared/documents/people.ts';
import { fileNameFor } from '#shared/files/file-types.ts';
import type { PatientDocumentGroup } from '#shared/records/documents.ts';
import { isRecordDocumentKind } from '#shared/records/kinds.ts';
import { fold } from '#shared/text.ts';
import { useAnswer } from '../../data/operations.ts';
import { labelOfKind } from '../../documents/kinds.ts';
import { Dialog } from '../../ui/pages/dialog.tsx';
import { Answered, Empty } from '../../ui/pages/states.tsx';
import { usePatientLabel } from '../patient-picker.tsx';
import type { ScopePatient } from '../scope.ts';
import type { ComposeAttachment } from './compose.ts';

interface Props {
  patient: ScopePatient;
  /** The operation that lists the documents, each with a right of its own. */
  from?: 'mail-record-documents' | 'get-chat-documents';
  /** A remark above the documents. */
  notice?: ReactNode;
  onAttach(items: ComposeAttachment[]): void;
  onClose(): void;
}

/** Chooses documents of a patient's record, of any kinds, in the order in which they are ticked. */
export function RecordAttachmentPicker({
  patient,
  from = 'mail-record-documents',
  notice,
  onAttach,
  onClose,
}: Props) {
  const { t } = useTranslation();
  const { doctor, patientId } = patient;
  // With a gcTime of 0 the list isn't kept once the dialog is gone, so opening it again doesn't
  // start from an old answer.
  const found = useAnswer(from, { patientId }, { doctor, gcTime: 0 });
  const [active, setActive] = useState(0);
  const [typed, setTyped] = useState('');
  // Keyed like the checkboxes. A Map keeps the order of insertion, which becomes the order of the
  // attachments.
  const [chosen, setChosen] = useState(new Map<string, ComposeAttachment>());
  const ownLabels: Record<string, string> = {
    files: t('mail.kinds.files', 'Fichiers'),
    invoices: t('mail.kinds.invoices', 'Factures'),
    cnsMemo: t('mail.kinds.cnsMemo', 'Mémoires'),
    devis: t('invoiceStatus.estimation', 'Devis'),
  };
  // The labels above win over the general ones. A kind that isn't a known record kind uses the
  // labelKey it came with, and its bare name as the fallback text.
  const labelOf = ({ kind, labelKey }: PatientDocumentGroup) => {
    const { key, french } = isRecordDocumentKind(kind) ? labelOfKind(kind) : { key: labelKey, french: kind };
    return ownLabels[kind] ?? t(key, french);
  };
  const search = t('mail.searchDocuments', 'Rechercher un document');
  const nothing = <Empty>{t('mail.noDocuments', 'Aucun document.')}</Empty>;
  // Folded in the same way as the titles below, as the two are compared. Blank input gives an
  // empty string, which means that no search is on.
  const words = fold(typed.trim());

  // Makes the checkboxes of one group. The label is searched together with the title, so typing
  // the name of a group lists all its documents. The input has to occur as one piece: two words
  // that stand apart in a title don't match. Without input everything matches.
  function documentsOf(group: PatientDocumentGroup) {
    const matching = group.documents.filter(({ title }) =>
      fold(`${title} ${labelOf(group)}`).includes(words),
    );
    // Only invoices and estimates are stored in UTC.
    const isLocal = group.kind !== 'invoices' && group.kind !== 'devis';
    // For local dates only the first ten characters are printed, the day without its time, so no
    // conversion between time zones can move it to a neighbouring day.
    return matching.map(({ id, addressee, title, date, extension, isReplaced }) => {
      // The addressee is part of the key, so one document listed for two addressees gives two
      // boxes that are ticked separately.
      const key = `${group.kind} ${id} ${addressee}`;
      const toggle = () => {
        // A copy, since React wouldn't render again for the same Map changed in place.
        const next = new Map(chosen);
        const mark = { patientId, kind: group.kind, documentId: id, addressee };
        // The delete tells whether the document was ticked: if so it is now unticked, otherwise it
        // is added at the end. After ticking A, B and C, unticking A and ticking it again gives B,
        // C, A.
        if (!next.delete(key))
          next.set(key, { kind: 'document', name: fileNameFor(title, extension), doctor, mark });
        setChosen(next);
      };
      return (
        <Checkbox
          key={key}
          label={title}
          description={joined(
            ' · ',
            printedDay(isLocal ? date?.slice(0, 10) : date),
            isReplaced ? t('mail.replaced', 'Remplacé') : '',
            words && labelOf(group),
          )}
          checked={chosen.has(key)}
          onChange={toggle}
        />
      );
    });
  }

  return (
    <Dialog size="wide" title={usePatientLabel()(patient)} onClose={onClose}>
      <Stack>
        {notice}
        <TextInput
          type="search"
          data-autofocus
          aria-label={search}
          placeholder={search}
          value={typed}
          onChange={(event) => setTyped(event.currentTarget.value)}
        />
        <Answered by={{ ...found, data: found.data?.types }} empty={nothing}>
          {(groups) => {
            // A search goes through all groups, otherwise only the active one counts. The slice
            // gives a list of at most one group, so both cases run through the same flatMap, and a
            // missing group gives no documents.
            const documents = (words ? groups : groups.slice(active, active + 1)).flatMap(documentsOf);
            return (
              <Group align="start" wrap="nowrap">
                <ScrollArea h="20rem" w="16rem">
                  {groups.map((group, at) => (
                    <NavLink
                      key={group.kind}
                      component="button"
                      label={labelOf(group)}
                      rightSection={group.count}
                      active={!words && at === active}
                      onClick={() => {
                        setActive(at);
                        // While words are typed the active group has no effect, so choosing a
                        // group has to end the search.
                        setTyped('');
                      }}
                    />
                  ))}
                </ScrollArea>
                <ScrollArea h="20rem" flex={1}>
                  <Stack gap="sm" p="xs">
                    {documents.length ? documents : nothing}
                  </Stack>
                </ScrollArea>
              </Group>
            );
          }}
        </Answered>
        <Group justify="end" gap="sm">
          <Button variant="default" onClick={onClose}>
            {t('ui.cancel', 'Annuler')}
          </Button>
          <Button disabled={chosen.size === 0} onClick={() => onAttach([...chosen.values()])}>
            {t('mail.attachCount', 'Joindre ({{n}})', { n: chosen.size })}
          </Button>
        </Group>
      </Stack>
    </Dialog>
  );
}
