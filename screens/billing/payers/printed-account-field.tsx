import { useTranslation } from 'react-i18next';
import { useLocation } from 'react-router';
import { richText } from '#shared/documents/rich-text.ts';
import { useAction, useAnswer } from '../../data/operations.ts';
import { AutosaveInput } from '../../ui/forms/autosave-input.tsx';
import { Answered } from '../../ui/pages/states.tsx';

/** The account that unpaid invoices print under their request to pay. */
export function PrintedAccountField() {
  const { t } = useTranslation();
  const doctor = useAnswer('get-doctor', {});
  const setBankDetails = useAction('set-bank-details');
  const isWanted = useLocation().state?.focus === 'printedAccount';
  return (
    <Answered by={doctor}>
      {({ bank_details }) => (
        <AutosaveInput
          label={t('settingsInvoice.bankDetailsLabel', 'Banque et IBAN')}
          isLong
          autoFocus={isWanted}
          value={wordsOf(bank_details)}
          onSave={(value) => setBankDetails.mutate({ value })}
        />
      )}
    </Answered>
  );
}

/** A text that may have been written with paragraphs and bold words, as lines. */
function wordsOf(stored: string | null): string {
  const lines = `${richText(stored)}`.replace(/<br>|<\/(?:p|div|li|h\d)>/g, '$&\n');
  return new DOMParser().parseFromString(lines, 'text/html').body.textContent.trim();
}
