/*
 * Offers the layout templates in a dialog on first use, and stores the one that the doctor clicks.
 * `FirstLayoutChoice` decides from the settings, the doctor and the access rights whether the
 * dialog appears. `LayoutTemplatePicker` then keeps the header switches tried on each card and
 * sends the choice as three requests in a row. Closing by hand and a successful choice both go
 * through the same `onClose`, which notes the doctor in `dismissedBy`.
 */
import { SimpleGrid, Stack, Text } from '@mantine/core';
import { useMutation } from '@tanstack/react-query';
import { use, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useNavigate } from 'react-router';
import {
  type HeaderSwitches,
  type LayoutTemplate,
  layoutTemplates,
} from '#shared/records/layout/templates.ts';
import { notifyError } from '../../data/notifications.ts';
import { useRequest, WindowDoctor } from '../../data/operations.ts';
import { help } from '../../help/help.ts';
import { useHasPage, useInstallation } from '../../shell/context.ts';
import { canAccess } from '../../shell/page.ts';
import { Dialog } from '../../ui/pages/dialog.tsx';
import { Answered } from '../../ui/pages/states.tsx';
import { useIsDietitian, useRecordSettings } from './record-layout.ts';
import { TemplateCard } from './template-card.tsx';
import { useLayoutVocabulary } from './vocabulary.ts';

/** Where the doctor goes next, to choose the history's actions. */
const ACTIONS_PAGE = '/settings/patient-layout/prescription-actions';

/** The doctors who closed the picker in this window: it doesn't come back with every patient. */
const dismissedBy = new Set<string | undefined>();

/** Offers the layout templates to a doctor who has neither chosen one nor written in a record. */
export function FirstLayoutChoice() {
  const doctor = use(WindowDoctor);
  const settings = useRecordSettings().data;
  const isDietitian = useIsDietitian();
  const mayChoose = canAccess({ needs: 'settings.access' }, useInstallation());
  // Read once, at mount. The set outlives the component, so a later mount for the same doctor
  // starts closed.
  const [isClosed, setIsClosed] = useState(dismissedBy.has(doctor));
  // Compared with `false` because the value is undefined while the settings load; a plain negation
  // would flash the dialog at doctors who already have activity.
  const isFirstUse = settings?.hasDoctorActivity === false && !settings.isLayoutTemplateSelected;
  // `isDietitian` is undefined until the doctor is known, so this test holds the dialog back for
  // an unknown doctor as well as for a dietitian.
  if (!isFirstUse || isDietitian !== false || !mayChoose || isClosed) return null;
  // Both steps are needed: the set is remembered but redraws nothing, the state redraws but is
  // lost at unmount.
  const close = () => {
    dismissedBy.add(doctor);
    setIsClosed(true);
  };
  return <LayoutTemplatePicker onClose={close} />;
}

function LayoutTemplatePicker({ onClose }: { onClose(): void }) {
  const { t } = useTranslation();
  const navigate = useNavigate();
  const hasActionsPage = useHasPage(ACTIONS_PAGE);
  const request = useRequest();
  const vocabulary = useLayoutVocabulary();
  // By template id, and just for the templates whose switches were touched. The others fall back
  // to their own `headerConfig`.
  const [changed, setChanged] = useState<Record<string, HeaderSwitches>>({});
  const switchesOf = ({ id, headerConfig }: LayoutTemplate) => changed[id] ?? headerConfig;
  const choose = useMutation({
    // One after the other, with the flag last: if a request fails, those after it aren't sent, so
    // the flag isn't set by a choice that was stored halfway.
    async mutationFn(template: LayoutTemplate) {
      await request('set-patient-layout', { value: template.layout });
      await request('set-patient-header-display', { value: switchesOf(template) });
      await request('set-layout-template-selected', {});
    },
    onSuccess() {
      onClose();
      help.cancelPendingAutoOpen();
      if (hasActionsPage) void navigate(ACTIONS_PAGE);
    },
    onError: notifyError,
  });
  return (
    <Dialog
      size="sheet"
      title={t('patientLayoutBuilder.initialPicker.title', 'Choisissez la mise en page du dossier')}
      onClose={onClose}
    >
      <Stack gap="lg">
        <Text c="dimmed">
          {t(
            'patientLayoutBuilder.initialPicker.description',
            'Cliquez sur celle qui ressemble le plus à votre façon de travailler.',
          )}{' '}
          {t(
            'patientLayoutBuilder.initialPicker.changeLater',
            'Vous pourrez la modifier à tout moment dans les réglages.',
          )}
        </Text>
        <Answered by={vocabulary}>
          {(words) => (
            <SimpleGrid cols={3} spacing="xl">
              {layoutTemplates.map((template) => (
                <TemplateCard
                  key={template.id}
                  template={template}
                  switches={switchesOf(template)}
                  vocabulary={words}
                  isBusy={choose.isPending}
                  onSwitch={(change) =>
                    setChanged({ ...changed, [template.id]: { ...switchesOf(template), ...change } })
                  }
                  onChoose={() => choose.mutate(template)}
                />
              ))}
            </SimpleGrid>
          )}
        </Answered>
      </Stack>
    </Dialog>
  );
}
