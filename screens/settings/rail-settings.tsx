/*
 * Lets an account set its display name, avatar photo, avatar position and three rail colours,
 * saving each change on its own without a submit button. A change goes through save, which first
 * draws it from the local copy and then sends it to the backend. The local copy takes over a newly
 * answered look unless a save is still running. Colour fields hold half-typed text themselves and
 * pass on a value once it is complete.
 */
import { Avatar, Button, ColorInput, FileButton, Group, Text } from '@mantine/core';
import { useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { notifyError } from '../data/notifications.ts';
import { type AnswerOf, useAction } from '../data/operations.ts';
import { otherMembersStay } from '../ui/edit/use-edit.ts';
import { AutosaveInput } from '../ui/forms/autosave-input.tsx';
import { FormRow } from '../ui/forms/form-row.tsx';
import { SegmentedControl } from '../ui/forms/segmented-control.tsx';
import { scaledPhoto } from './scaled-photo.ts';

type Look = AnswerOf<'get-navbar-personalization'>;

/** The rail's colours and avatar for this account. */
export function RailSettings({ look }: { look: Look }) {
  const { t } = useTranslation();
  // What the controls draw, ahead of the server's answer. The name field reads look instead, as
  // AutosaveInput gets the stored name.
  const [shown, show] = useState(look);
  const { mutate, isPending } = useAction('save-navbar-personalization');
  // The answer to an earlier change must not undo a later one.
  useEffect(() => {
    if (!isPending) show(look);
  }, [look]);
  const save = (change: Partial<Look>) => {
    // Merged over the whole local copy, so the untouched members stay visible while the save runs.
    show({ ...shown, ...change });
    // Sends the changed members alone: picking a bar colour sends just navbarBg.
    mutate({ value: change, base: otherMembersStay });
  };
  // The icon and active colours are disabled while navbarBg is empty, because AppShellNavbar
  // ignores both without a bar colour.
  const color = (field: 'navbarBg' | 'navbarIconColor' | 'navbarActiveBg', label: string) => (
    <AutosaveColorInput
      label={label}
      disabled={field !== 'navbarBg' && !shown.navbarBg}
      value={shown[field]}
      onSave={(value) => save({ [field]: value })}
    />
  );
  return (
    <>
      <AutosaveInput
        label={t('interfacePage.displayName', 'Nom affiché')}
        maxLength={60}
        value={look.displayName}
        onSave={(displayName) => save({ displayName })}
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
              // A null file skips the scaling, and a picture that can't be read is reported by
              // notifyError.
              const avatarPhoto = file && (await scaledPhoto(file).catch(notifyError));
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

interface ColorProps {
  label: string;
  disabled: boolean;
  value: string;
  onSave(color: string): void;
}

/** Saves once the colour is picked or complete: "#203" may be the start of "#20304a". */
function AutosaveColorInput({ value, onSave, ...input }: ColorProps) {
  const { t } = useTranslation();
  // Null means that nobody is editing and the stored value shows. An empty string is an edit,
  // which is why the input uses ?? and not ||.
  const [typed, setTyped] = useState<string | null>(null);
  // Repeats typed in a ref, since onChangeEnd or onBlur can run before the next render, when their
  // closure still has the older state.
  const latest = useRef<string | null>(null);
  const type = (text: string | null) => {
    latest.current = text;
    setTyped(text);
  };
  const keep = () => {
    const color = latest.current;
    // An empty text passes and clears the colour; "#20304a" passes, "#203" does not. The
    // comparison with value keeps the blur after a finished pick from saving the same colour
    // twice.
    if (color !== null && color !== value && /^(#[\da-f]{6})?$/i.test(color)) onSave(color);
  };
  return (
    <ColorInput
      {...input}
      withEyeDropper={false}
      fixOnBlur={false}
      placeholder={t('interfacePage.usual', 'Par défaut')}
      value={typed ?? value}
      onChange={type}
      onChangeEnd={keep}
      onBlur={() => {
        // Has to come before the reset, which empties the ref that keep reads.
        keep();
        // Drops an incomplete text, so the field falls back to the stored colour.
        type(null);
      }}
    />
  );
}
