import { useTranslation } from 'react-i18next';
import { useAnswer } from '../../data/operations.ts';
import { Answered } from '../../ui/pages/states.tsx';
import classes from './recognized-text.module.css';

interface Props {
  fileId: number;
  /** What was changed in it and isn't stored yet. */
  typed?: string;
  /** Without it, the text can only be read. */
  onChange?(text: string, stored: { content: string | null }): void;
}

/** The text that was read from a document. */
export function RecognizedText({ fileId, typed, onChange }: Props) {
  const { t } = useTranslation();
  return (
    <Answered by={useAnswer('get-file', { fileId })}>
      {({ content }) => (
        <textarea
          className={classes.text}
          aria-label={t('notificationsPage.ocrText', 'Texte reconnu')}
          readOnly={!onChange}
          value={typed ?? content ?? ''}
          onChange={({ currentTarget }) => onChange?.(currentTarget.value, { content })}
        />
      )}
    </Answered>
  );
}
