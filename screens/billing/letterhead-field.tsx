import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { richText } from '#shared/documents/rich-text.ts';
import { useRequest } from '../data/operations.ts';
import { useAutosave } from '../ui/autosave.ts';
import { RichTextField } from '../ui/rich-text-field.tsx';
import { Failed } from '../ui/states.tsx';

/** The practice's own lines under the doctor's name, on letters and invoices. */
export function LetterheadField({ stored }: { stored: string | null }) {
  const { t } = useTranslation();
  const request = useRequest();
  const autosave = useAutosave((value: string) => request('set-details', { value }));
  // A save that comes back must not replace what was typed since.
  const [content] = useState(() => String(richText(stored)));
  return (
    <>
      {autosave.failure && <Failed {...autosave.failure} />}
      <RichTextField
        label={t('settingsInvoice.detailsLabel', 'Sous votre nom, sur les lettres et les factures')}
        description={t(
          'settingsInvoice.detailsHint',
          'Ce texte remplace la spécialité, l’adresse et le téléphone.',
        )}
        height="8rem"
        content={content}
        setResult={autosave.schedule}
      />
    </>
  );
}
