/*
 * Draws a small sign on a patient's tab: a dot while a dictation includes this patient, a warning
 * triangle once it has failed. The sign is purely visual, so its label is given to screen readers
 * and as a tooltip.
 */
import { IconAlertTriangleFilled } from '@tabler/icons-react';
import { useTranslation } from 'react-i18next';
import { useSlice } from '../data/observable.ts';
import { useDictation } from './engine/use-dictation.ts';
import classes from './overlay.module.css';

/** Marks the tabs of the patients who are being recorded. */
export function AiDictationTabIndicator({ patientId }: { patientId: number }) {
  const { t } = useTranslation();
  const dictation = useDictation();
  // Null stands both for no dictation at all and for one that concerns other patients.
  const status = useSlice(dictation, () =>
    dictation.live?.patients.includes(patientId) ? dictation.live.status : null,
  );
  if (!status) return null;
  // Any status other than `error` counts as recording.
  const label =
    status === 'error'
      ? t('aiDictation.tab.error', 'La dictée s’est arrêtée')
      : t('aiDictation.tab.recording', 'Dictée en cours');
  return (
    <span className={classes.mark} role="img" aria-label={label} title={label}>
      {status === 'error' ? (
        <IconAlertTriangleFilled size={12} className={classes.warning} />
      ) : (
        <span className={classes.dot} />
      )}
    </span>
  );
}
