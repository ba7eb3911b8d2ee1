/*
 * Edits the look of the rail and saves each change at once, without a save button. The saved look
 * comes in as a property, and a copy in the state runs ahead of it so that the controls follow the
 * hand. Each change is merged into that copy by save, which sends the whole look. A newly loaded
 * look replaces the copy unless a save is still on its way.
 */
import { Avatar, Button, ColorInput, FileButton, Group, SegmentedControl, Text } from '@mantine/core';
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { type AnswerOf, useAction } from '../ui/data.ts';
import { FormRow } from '../ui/form-row.tsx';
import { KeptText } from '../ui/kept-text.tsx';
import { tellFailed } from '../ui/notice.ts';
import { scaledPhoto } from './scaled-photo.ts';

type Look = AnswerOf<'get-navbar-personalization'>;

/** How the rail looks in this account: its colours, and who stands on it. */
export function RailSettings({ look }: { look: Look }) {
  const { t } = useTranslation();
  const [shown, show] = useState(look);
  const { mutate, isPending } = useAction('save-navbar-personalization');
  // All of it is saved at once: what comes back from an earlier change doesn't undo the next one.
  useEffect(() => {
    // Runs for a new look only; the end of a save alone doesn't start it.
    if (!isPending) show(look);
  }, [look]);
  const save = (change: Partial<Look>) => {
    // The action gets the whole look, not the change. Moving the photo to 'bottom' also sends a
    // colour that was picked but not yet saved.
    const next = { ...shown, ...change };
    show(next);
    mutate({ value: next });
  };
  // Called as a function, not drawn as a component: a component defined in here would be new at
  // each drawing, and its field would lose the focus. Dragging only changes the copy, and letting
  // go saves. Leaving the field saves what is still different from the saved look, such as a typed
  // colour. The other two colours are locked until the bar has one.
  const color = (field: 'navbarBg' | 'navbarIconColor' | 'navbarActiveBg', label: string) => (
    <ColorInput
      withEyeDropper={false}
      label={label}
      disabled={field !== 'navbarBg' && !shown.navbarBg}
      placeholder={t('interfacePage.usual', 'Par défaut')}
      value={shown[field]}
      onChange={(value) => show({ ...shown, [field]: value })}
      onChangeEnd={(value) => save({ [field]: value })}
      onBlur={() => shown[field] !== look[field] && save({})}
    />
  );
  return (
    <>
      <KeptText
        label={t('interfacePage.displayName', 'Nom affiché')}
        maxLength={60}
        value={look.displayName}
        onKeep={(displayName) => save({ displayName })}
      />
      <div>
        <Text size="sm" fw={500}>
          {t('interfacePage.photo', 'Photo')}
        </Text>
        <Group gap="sm">
          <Avatar src={shown.avatarPhoto || null} alt="" />
          <FileButton
            accept="image/*"
            onChange={async (file) => {
              // No file chosen, or one that scaledPhoto answers with null, saves nothing. A
              // picture that can't be read goes to tellFailed.
              const avatarPhoto = file && (await scaledPhoto(file).catch(tellFailed));
              if (avatarPhoto) save({ avatarPhoto });
            }}
          >
            {(props) => (
              <Button variant="default" {...props}>
                {t('interfacePage.choosePhoto', 'Choisir')}
              </Button>
            )}
          </FileButton>
          {shown.avatarPhoto && (
            <Button variant="default" onClick={() => save({ avatarPhoto: '' })}>
              {t('interfacePage.removePhoto', 'Retirer')}
            </Button>
          )}
        </Group>
      </div>
      <div>
        <Text size="sm" fw={500}>
          {t('interfacePage.avatarPosition', 'Place dans la barre')}
        </Text>
        <SegmentedControl
          aria-label={t('interfacePage.avatarPosition', 'Place dans la barre')}
          data={[
            { value: 'top', label: t('interfacePage.top', 'En haut') },
            { value: 'bottom', label: t('interfacePage.bottom', 'En bas') },
          ]}
          value={shown.avatarPosition}
          onChange={(value) => save({ avatarPosition: value as Look['avatarPosition'] })}
        />
      </div>
      <FormRow>
        {color('navbarBg', t('interfacePage.navbarBg', 'Barre'))}
        {color('navbarIconColor', t('interfacePage.navbarIconColor', 'Icônes'))}
        {color('navbarActiveBg', t('interfacePage.navbarActiveBg', 'Page ouverte'))}
      </FormRow>
    </>
  );
}
