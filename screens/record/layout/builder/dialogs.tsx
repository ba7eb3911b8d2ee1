/*
 * Offers two ways to replace the whole layout draft: by a template or by an entry of the layout
 * history. Both dialogs draw the candidates as miniatures and pass the chosen layout to the same
 * mutation, which calls the replace function of the props. The dialog closes only once that
 * promise resolves; a rejection is reported as a notification. While it is pending the choices are
 * marked busy or disabled, so that a second layout isn't sent on top of the first.
 */
import { Alert, SimpleGrid, Text, UnstyledButton } from '@mantine/core';
import { useMutation } from '@tanstack/react-query';
import { useTranslation } from 'react-i18next';
import type { PatientHeaderDisplay } from '#shared/records/header-display.ts';
import { type PatientLayout, parseStoredLayout } from '#shared/records/layout/layout.ts';
import { dietitianTemplate, layoutTemplates } from '#shared/records/layout/templates.ts';
import { dateInWords } from '../../../data/date-words.ts';
import { notifyError } from '../../../data/notifications.ts';
import { useAnswer } from '../../../data/operations.ts';
import { Dialog } from '../../../ui/pages/dialog.tsx';
import { Answered, Empty } from '../../../ui/pages/states.tsx';
import classes from '../preview.module.css';
import { PatientLayoutPreview } from '../preview.tsx';
import { useEditedHeaderDisplay } from '../record-layout.ts';
import { TemplateCard } from '../template-card.tsx';
import type { LayoutVocabulary } from '../vocabulary.ts';

interface Props {
  vocabulary: LayoutVocabulary;
  /**
   * Has to reject on failure, because the promise is all that tells the dialog whether to close.
   */
  replace(layout: PatientLayout): Promise<void>;
  onClose(): void;
}

/** A dialog stays open when the layout couldn't be replaced. */
const useReplace = ({ replace, onClose }: Props) =>
  useMutation({ mutationFn: replace, onSuccess: onClose, onError: notifyError });

/** Replaces the draft by a built-in template. The header switches are saved at once, whatever is chosen. */
export function TemplateDialog(props: Props & { headerDisplay: PatientHeaderDisplay }) {
  const { t } = useTranslation();
  const { vocabulary } = props;
  const replace = useReplace(props);
  // These switches are independent of the mutation: they feed the header in the template cards,
  // and changing one neither picks a template nor closes the dialog.
  const [switches, changeSwitches] = useEditedHeaderDisplay(props.headerDisplay);
  // Dietitians get their own template after the general ones; the spread leaves the shared list
  // untouched.
  const templates = vocabulary.isDietitian ? [...layoutTemplates, dietitianTemplate] : layoutTemplates;
  return (
    <Dialog
      size="sheet"
      title={t('patientLayoutBuilder.templates.title', 'Modèles de mise en page')}
      onClose={props.onClose}
    >
      <SimpleGrid cols={3} spacing="xl">
        {templates.map((template) => (
          <TemplateCard
            key={template.id}
            template={template}
            switches={switches}
            vocabulary={vocabulary}
            isBusy={replace.isPending}
            onSwitch={changeSwitches}
            onChoose={() => replace.mutate(template.layout)}
          />
        ))}
      </SimpleGrid>
    </Dialog>
  );
}

/** Replaces the draft by a layout that the doctor had before. */
export function LayoutHistoryDialog(props: Props) {
  const { t } = useTranslation();
  const replace = useReplace(props);
  // With gcTime 0 the answer is dropped from the cache as soon as the dialog is gone. Replacing a
  // layout can add an entry to the history, so a list kept from an earlier opening could lack the
  // newest one.
  const history = useAnswer('get-layout-history', {}, { gcTime: 0 });
  return (
    <Dialog
      size="form"
      title={t('patientLayoutBuilder.history.title', 'Mises en page précédentes')}
      onClose={props.onClose}
    >
      {history.isError ? (
        <Alert color="red" role="alert">
          {t(
            'patientLayoutBuilder.history.loadFailed',
            "Impossible de charger l'historique des mises en page. Fermez cette fenêtre et réessayez.",
          )}
        </Alert>
      ) : (
        <Answered
          by={history}
          empty={
            <Empty>
              {t('patientLayoutBuilder.history.empty', 'La mise en page n’a pas encore été modifiée.')}
            </Empty>
          }
        >
          {(entries) => (
            <SimpleGrid cols={2} spacing="lg">
              {entries.map(({ id, layout_json, created_at }) => {
                // A stored layout that can't be parsed gives a falsy value here. Its entry is
                // still listed with its date, but the preview has no columns and the button is
                // disabled. The check in onClick also narrows the type for the mutation.
                const layout = parseStoredLayout(layout_json);
                return (
                  <UnstyledButton
                    key={id}
                    className={classes.choice}
                    disabled={!layout || replace.isPending}
                    onClick={() => layout && replace.mutate(layout)}
                  >
                    <PatientLayoutPreview
                      columns={layout?.columns ?? []}
                      width={300}
                      height={180}
                      vocabulary={props.vocabulary}
                    />
                    <Text ta="center">{localTime(created_at)}</Text>
                  </UnstyledButton>
                );
              })}
            </SimpleGrid>
          )}
        </Answered>
      )}
    </Dialog>
  );
}

/**
 * The stored time is in UTC but doesn't say so. Putting a T in place of the space and a Z at the
 * end makes it an ISO time, so "14:30:00" is read as 14:30 UTC and not as 14:30 in the browser's
 * zone.
 */
function localTime(utc: string): string {
  const time = new Date(`${utc.replace(' ', 'T')}Z`);
  // An invalid Date has NaN as its time. The stored text is then shown as it is, which is still
  // more useful than an error in the middle of the list.
  return Number.isNaN(time.getTime()) ? utc : dateInWords(time, { dateStyle: 'long', timeStyle: 'short' });
}
