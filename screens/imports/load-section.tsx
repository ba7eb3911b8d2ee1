/*
 * Takes the path of an export and has it loaded, showing the progress below the field. The path
 * can be typed, picked from the samples, or filled in with the first sample; all three end in the
 * same state, which the button and the Enter key send. Given one program, the section narrows its
 * samples and hints to it and leaves out the links to the tool pages.
 */
import { Anchor, Button, Group, Text } from '@mantine/core';
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Link } from 'react-router';
import { programNames } from '#shared/imports/programs.ts';
import { useAction, useAnswer } from '../data/operations.ts';
import { useInstallation } from '../shell/context.ts';
import { MainAction } from '../ui/pages/main-action.tsx';
import { Section } from '../ui/pages/section.tsx';
import { useRefusedWork, WorkProgress } from '../ui/pages/work-progress.tsx';
import { RunningDatabase } from './gecamed/running-database.tsx';
import { exportForms, toolPages } from './names.ts';
import { PathField } from './path-field.tsx';

/** With `only`, the export has to be of that program. */
export function LoadSection({ only }: { only?: string | undefined }) {
  const { t } = useTranslation();
  const { doctor } = useInstallation();
  // Empty until the answer arrives, and empty too when no sample fits the program asked for.
  const samples = (useAnswer('list-sample-imports', {}).data ?? []).filter(
    ({ program }) => !only || program === only,
  );
  const sample = samples[0]?.path;
  const [path, setPath] = useState('');
  // The samples arrive after the first display, so the field is filled in afterwards, and only if
  // it is still empty: a path typed in the meantime stays. Clearing the field later doesn't bring
  // the sample back, as the effect runs again only when the sample changes.
  useEffect(() => {
    if (sample) setPath((typed) => typed || sample);
  }, [sample]);
  const load = useAction('load-import', { onError: useRefusedWork('import-load') });
  // Enter doesn't pass through the button, so its conditions are tested here again: no blank path,
  // and no second load during the first. Blanks around the path are cut off before sending.
  const start = () => path.trim() && !load.isPending && load.mutate({ path: path.trim() });
  // The running database is offered only with a doctor, and only if the program is open or is
  // 'gecamed'. The tool links need a doctor and no fixed program.
  return (
    <Section title={t('imports.export', 'Export')}>
      <Text>
        {t(
          'imports.whatToChoose',
          'Exportez toutes les données dans l’ancien programme, puis indiquez le dossier ou le fichier. Rien n’est importé avant que vous l’ayez vérifié.',
        )}
      </Text>
      <PathField
        orFile
        autoFocus
        label={t('imports.path', 'Dossier ou fichier de l’export')}
        description={Object.entries(exportForms)
          .filter(([program]) => !only || program === only)
          .map(([program, form]) => `${programNames[program]} (${t(form.key, form.french)})`)
          .join(', ')}
        value={path}
        onChange={setPath}
        onKeyDown={(event) => event.key === 'Enter' && start()}
      />
      {doctor && (!only || only === 'gecamed') && <RunningDatabase />}
      {samples.length > 0 && (
        <Group gap="sm">
          <Text>{t('imports.samples', 'Exemples de la démonstration :')}</Text>
          {samples.map(({ program, path: folder }) => (
            <Anchor key={program} component="button" type="button" onClick={() => setPath(folder)}>
              {programNames[program]}
            </Anchor>
          ))}
        </Group>
      )}
      {!only && doctor && (
        <Group>
          {Object.values(toolPages).map(({ path: page, title }) => (
            <Anchor key={page} component={Link} to={page} underline="always">
              {t(title.key, title.french)}
            </Anchor>
          ))}
        </Group>
      )}
      <WorkProgress work="import-load" />
      <MainAction>
        <Button disabled={!path.trim()} loading={load.isPending} onClick={start}>
          {t('imports.load', 'Charger l’export')}
        </Button>
      </MainAction>
    </Section>
  );
}
