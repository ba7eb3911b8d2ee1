/*
 * Lets the user judge sample names from the export and pick the code page in which it is read.
 * Each choice runs the load action again for the same path, and progress or refusal appears below
 * the field.
 */
import { Select } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { useAction } from '../data/operations.ts';
import { text } from '../data/text.ts';
import { useRefusedWork, WorkProgress } from '../ui/pages/work-progress.tsx';
import type { LoadedImport } from './names.ts';

/**
 * A Select option needs a string as its value, and this one stands for no code page at all. It is
 * never sent: the request then leaves codePage out, as Number('written') would be NaN.
 */
export const AS_WRITTEN = 'written';
/**
 * Object.entries puts integer-like keys first in ascending order, whatever the order here, so the
 * field offers 437, 850, 1252 and then the written one. The keys also come out as strings, hence
 * the Number() before sending.
 */
export const codePages = {
  [AS_WRITTEN]: text('imports.codePages.written', 'Comme l’export l’indique'),
  850: text('imports.codePages.dos', 'DOS (850)'),
  437: text('imports.codePages.usDos', 'DOS américain (437)'),
  1252: text('imports.codePages.windows', 'Windows (1252)'),
};

type Props = NonNullable<LoadedImport['codePage']> & { path: string };

/** Shows names with accents. If they look wrong, the export is read again in another code page. */
export function CodePage({ path, chosen, samples }: Props) {
  const { t } = useTranslation();
  const load = useAction('load-import', { onError: useRefusedWork('import-load') });
  // Without samples there is no spelling to judge. A chosen code page keeps the field in view even
  // then, so that the choice can still be changed back.
  if (!samples.length && !chosen) return null;
  return (
    <>
      <Select
        label={t('imports.codePage', 'Caractères accentués')}
        description={t('imports.accents', 'Ces noms sont-ils bien écrits ? {{names}}', {
          names: samples.join(', '),
        })}
        allowDeselect={false}
        disabled={load.isPending}
        data={Object.entries(codePages).map(([value, { key, french }]) => ({ value, label: t(key, french) }))}
        value={String(chosen ?? AS_WRITTEN)}
        onChange={(value) => load.mutate({ path, ...(value !== AS_WRITTEN && { codePage: Number(value) }) })}
      />
      {load.isPending || load.isError ? <WorkProgress work="import-load" /> : null}
    </>
  );
}
