import { Checkbox, TextInput } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { cents } from '#shared/money.ts';
import { type AnswerOf, useAction, useAnswer } from '../../data/operations.ts';
import { Dialog } from '../../ui/dialog.tsx';
import { Form } from '../../ui/form.tsx';
import { DecimalField } from './decimal-field.tsx';

interface Props {
  /** The code that is changed. Without it, a new one is added. */
  edited?: AnswerOf<'get-cns-codes'>[number];
  /** Never sent to the CNS, so that isn't asked. */
  isPrivate?: boolean;
  onSaved?(code: string): void;
  onClose(): void;
}

/** An act of the doctor's own, with its price. */
export function OwnCodeDialog({ edited, isPrivate, onSaved, onClose }: Props) {
  const { t } = useTranslation();
  const titles = useCodeTitles();
  const known = useAnswer('get-cns-codes', {}).data ?? [];
  const [card, setCard] = useState({
    ...{ code: edited?.code ?? '', desc: edited?.desc ?? '', coefficient: edited?.coefficient ?? '' },
    send_to_cns: !!edited?.send_to_cns && !isPrivate,
  });
  const code = card.code.trim().toUpperCase();
  const isTaken = !edited && known.some((each) => each.code.toUpperCase() === code);
  const onSuccess = () => {
    onSaved?.(edited?.code ?? code);
    onClose();
  };
  const add = useAction('add-cns-codes', {
    done: t('cnsCodesPage.newCodeSuccess', 'Code ajouté.'),
    onSuccess,
  });
  const change = useAction('update-cns-code', { onSuccess });
  const isFree = !!card.coefficient && !cents(card.coefficient);
  return (
    <Dialog title={edited ? edited.code : t('cnsCodesPage.addNewCode', 'Nouveau code')} onClose={onClose}>
      <Form
        submit={edited ? t('ui.save', 'Enregistrer') : t('diversPage.add', 'Ajouter')}
        isComplete={!isTaken && !(isPrivate && isFree)}
        onCancel={onClose}
        onSubmit={() => (edited ? change : add).mutateAsync(card)}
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

export function useCodeTitles() {
  const { t } = useTranslation();
  return {
    code: t('invoiceLines.code', 'Code'),
    desc: t('invoiceLines.desc', 'Libellé'),
    coefficient: t('cnsCodesPage.table.coefficient', 'Prix €'),
    send_to_cns: t('cnsCodesPage.table.sendToCns', 'Envoyer à la CNS'),
  };
}
