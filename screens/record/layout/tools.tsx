/*
 * Two small controls for editing a layout: an icon button with a tooltip, and a colour picker that
 * opens from such a button. `ColorPicker` holds nothing but whether its popover is open; the
 * colour itself belongs to the parent, which gets the choice through `onChange`.
 */
import { ActionIcon, Button, CheckIcon, ColorSwatch, Popover, SimpleGrid, Tooltip } from '@mantine/core';
import { type Icon, IconPalette } from '@tabler/icons-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { ICON_PALETTE } from '#shared/records/layout/vocabulary.ts';

/** A small icon button, named by its tooltip. */
export function Tool({
  icon: ToolIcon,
  label,
  ...button
}: {
  icon: Icon;
  label: string;
  color?: string;
  disabled?: boolean;
  onClick(): void;
}) {
  // The label is given twice, since the icon alone gives a screen reader no name. A disabled
  // button gets a transparent background in place of Mantine's grey fill.
  return (
    <Tooltip label={label}>
      <ActionIcon
        size="1.5rem"
        aria-label={label}
        bg={button.disabled ? 'transparent' : undefined}
        {...button}
      >
        <ToolIcon size={16} />
      </ActionIcon>
    </Tooltip>
  );
}

/** Chooses a colour of the palette, or none. */
export function ColorPicker({
  label,
  value,
  onChange,
}: {
  label: string;
  /**
   * Undefined means no colour: no swatch is marked, and the palette icon keeps its default colour.
   */
  value: string | undefined;
  onChange(color: string | undefined): void;
}) {
  const { t } = useTranslation();
  // Controlled here so that a choice can close the popover. Mantine reports a click outside or
  // Escape through `onChange`.
  const [opened, setOpened] = useState(false);
  // Called without an argument by the button under the swatches, which passes undefined on and so
  // clears the colour.
  const choose = (color?: string) => {
    setOpened(false);
    onChange(color);
  };
  return (
    <Popover opened={opened} onChange={setOpened} shadow="md" trapFocus returnFocus>
      <Popover.Target>
        <ActionIcon size="1.5rem" aria-label={label} title={label} onClick={() => setOpened(!opened)}>
          <IconPalette size={16} color={value} />
        </ActionIcon>
      </Popover.Target>
      <Popover.Dropdown p="sm">
        <SimpleGrid cols={6} spacing="xs">
          {ICON_PALETTE.map((color) => (
            <ColorSwatch
              key={color}
              component="button"
              type="button"
              color={color}
              c="white"
              aria-label={color}
              aria-pressed={color === value}
              onClick={() => choose(color)}
            >
              {color === value && <CheckIcon size={12} />}
            </ColorSwatch>
          ))}
        </SimpleGrid>
        <Button variant="subtle" fullWidth mt="xs" onClick={() => choose()}>
          {t('patientLayoutBuilder.blocks.noColor', 'Sans couleur')}
        </Button>
      </Popover.Dropdown>
    </Popover>
  );
}
