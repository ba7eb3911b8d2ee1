import { useTranslation } from 'react-i18next';
import { useRecordSettings } from '../../record/layout/record-layout.ts';
import { useSlice } from '../../record/store/observable.ts';
import { MedicationLines } from '../lines/medication-lines.tsx';
import classes from './composer.module.css';
import { textOf, useComposer } from './store.ts';

export function MedicationComposer({ patientId }: { patientId: number }) {
  const composer = useComposer(patientId);
  const blocks = useSlice(composer, (state) => state.blocks);
  return <MedicationLines blocks={blocks} onChange={(changed) => composer.set({ blocks: changed })} />;
}

export function TextComposer({ patientId }: { patientId: number }) {
  const { t } = useTranslation();
  const composer = useComposer(patientId);
  const text = useSlice(composer, textOf);
  const { composerRows = 1, composerFullHeight } = useRecordSettings().data?.historyActions ?? {};
  const label = t('composer.textPlaceholder', 'Texte de l’ordonnance');
  return (
    <label className={classes.textBox}>
      <textarea
        data-composer-focus
        className={classes.text}
        style={{ minHeight: composerFullHeight ? '100%' : `${composerRows}lh` }}
        aria-label={label}
        placeholder={label}
        value={text}
        onChange={({ currentTarget }) => composer.setText(currentTarget.value)}
      />
    </label>
  );
}
