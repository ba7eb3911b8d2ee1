/*
 * Adds an act or edits an existing one in a dialog, depending on whether `edited` is given. The
 * typed values live in one `card` object; a new act is sent as an addition, an existing one goes
 * through `useRecordEdit` with the record as it was at opening. Both ways end in the same
 * `onSuccess`. `codeEdit` and `useCodeTitles` are exported, as the table of codes edits the same
 * fields.
 */
import { Checkbox, TextInput } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { cents } from '#shared/money.ts';
import { type AnswerOf, useAction, useAnswer } from '../../data/operations.ts';
import { useRecordEdit } from '../../ui/edit/use-record-edit.ts';
import { Form } from '../../ui/forms/form.tsx';
import { Dialog } from '../../ui/pages/dialog.tsx';
import { DecimalField } from './decimal-field.tsx';

export type OwnCode = AnswerOf<'get-cns-codes'>[number];
/**
 * The fields as they are typed. The flag is a strict boolean here, while the record's own is
 * converted with `!!` wherever a card is made from it.
 */
export type OwnCodeCard = Record<'code' | 'desc' | 'coefficient', string> & { send_to_cns: boolean };

interface Props {
  /** The code that is changed. Without it, a new one is added. */
  edited?: OwnCode;
  /** Never sent to the CNS, so that isn't asked. */
  isPrivate?: boolean;
  /**
   * Called before `onClose`, with the stored code of an edited act or the trimmed, upper-case code
   * of a new one.
   */
  onSaved?(code: string): void;
  onClose(): void;
}

/** An act of the doctor's own, with its price. */
export function OwnCodeDialog({ edited, isPrivate, onSaved, onClose }: Props) {
  const { t } = useTranslation();
  const titles = useCodeTitles();
  // Empty until the answer arrives, and during that time no code is reported as taken.
  const known = useAnswer('get-cns-codes', {}).data ?? [];
  const [card, setCard] = useState({
    ...{ code: edited?.code ?? '', desc: edited?.desc ?? '', coefficient: edited?.coefficient ?? '' },
    send_to_cns: !!edited?.send_to_cns && !isPrivate,
  });
  // Only for comparing and reporting: " ab1 " is looked up as "AB1", while the field keeps what
  // was typed.
  const code = card.code.trim().toUpperCase();
  // An edited act is exempt, as it would always find itself in the list.
  const isTaken = !edited && known.some((each) => each.code.toUpperCase() === code);
  // `add` calls this through its options, whereas the edit path chains it with `then`. The dialog
  // stays open when either of them fails.
  const onSuccess = () => {
    onSaved?.(edited?.code ?? code);
    onClose();
  };
  const add = useAction('add-cns-codes', {
    done: t('cnsCodesPage.newCodeSuccess', 'Code ajouté.'),
    onSuccess,
  });
  // State, not the prop, so that a list refreshed behind the dialog doesn't replace the version
  // the typing started from.
  const [begun] = useState(edited ?? null);
  const change = useRecordEdit('update-cns-code', codeEdit(begun, titles));
  // An empty field doesn't count as free, so the price message waits until something like "0" is
  // typed. Only private acts are held back by it; others may cost nothing.
  const isFree = !!card.coefficient && !cents(card.coefficient);
  return (
    <Dialog title={edited ? edited.code : t('cnsCodesPage.addNewCode', 'Nouveau code')} onClose={onClose}>
      <Form
        submit={edited ? t('ui.save', 'Enregistrer') : t('diversPage.add', 'Ajouter')}
        isComplete={!isTaken && !(isPrivate && isFree)}
        onCancel={onClose}
        onSubmit={() => (edited ? change(card).then(onSuccess) : add.mutateAsync(card))}
      >
        {!edited && (
          <TextInput
            required
            data-autofocus
            label={titles.code}
            value={card.code}
            error={isTaken && t('refusals.codeTaken', 'Le code {{code}} existe déjà.', { code })}
            // "+" and "*" join codes and suffixes when an invoice is typed.
            onChange={(event) => setCard({ ...card, code: event.currentTarget.value.replace(/[*+]/g, '') })}
          />
        )}
        <TextInput
          required
          label={titles.desc}
          value={card.desc}
          onChange={(event) => setCard({ ...card, desc: event.currentTarget.value })}
        />
        <DecimalField
          required
          label={titles.coefficient}
          value={card.coefficient}
          error={isPrivate && isFree && t('cnsCodesPage.priceMissing', 'Le prix doit dépasser 0 €.')}
          onChange={(coefficient) => setCard({ ...card, coefficient })}
        />
        {!isPrivate && (
          <Checkbox
            label={titles.send_to_cns}
            checked={card.send_to_cns}
            onChange={(event) => setCard({ ...card, send_to_cns: event.currentTarget.checked })}
          />
        )}
      </Form>
    </Dialog>
  );
}

/** How a doctor's own act is edited, for `useRecordEdit`. */
export const codeEdit = (record: OwnCode | null, titles: ReturnType<typeof useCodeTitles>) => ({
  record,
  // Picks just the four editable fields, leaving out the rest of the record, such as its id and
  // date of change.
  read: ({ code, desc, coefficient, send_to_cns }: OwnCode): OwnCodeCard => ({
    ...{ code, desc, coefficient },
    send_to_cns: !!send_to_cns,
  }),
  write: (card: OwnCodeCard) => card,
  // The titles use the same keys as the card, which is what the cast relies on. A field added to
  // `OwnCodeCard` needs a title too, or its name would be `undefined`.
  describe: (field: string) => ({ name: titles[field as keyof typeof titles] }),
});

export function useCodeTitles() {
  const { t } = useTranslation();
  return {
    code: t('invoiceLines.code', 'Code'),
    desc: t('invoiceLines.desc', 'Libellé'),
    coefficient: t('cnsCodesPage.table.coefficient', 'Prix €'),
    send_to_cns: t('cnsCodesPage.table.sendToCns', 'Envoyer à la CNS'),
  };
}
