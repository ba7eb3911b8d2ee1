/*
 * Lets the user choose a colour from the shared palette, either in an open row or behind a single
 * swatch, and shows a chosen colour as a small dot. The picker keeps only whether its popover is
 * open; the colour itself belongs to the parent, which gets each choice through `onChange`.
 */
import { CheckIcon, ColorSwatch, Group, Popover, UnstyledButton } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { reasonColourPalette } from '#shared/agenda/reasons.ts';

/**
 * Stands in for a missing colour on screen only. A null value stays null with the parent until a
 * swatch is clicked.
 */
export const DEFAULT_COLOUR = '#3b82f6';

interface Props {
  /**
   * With null, the bare row marks no swatch, whereas the picker first puts the default in its
   * place.
   */
  value: string | null;
  onChange(colour: string): void;
}

/** The palette in one row. */
export function ColourSwatches({ value, onChange, isPopover }: Props & { isPopover?: boolean }) {
  return (
    <Group gap="sm">
      {reasonColourPalette.map((colour) => (
        <UnstyledButton
          key={colour}
          title={colour}
          aria-label={colour}
          aria-pressed={colour === value}
          // In a popover, Escape closes the palette and not the dialog around it.
          data-mantine-stop-propagation={isPopover || undefined}
          bdrs="xl"
          p={2}
          bd={`2px solid ${colour === value ? 'var(--accent-text)' : 'transparent'}`}
          onClick={() => onChange(colour)}
        >
          <ColorSwatch color={colour} size={22} c="white">
            {colour === value && <CheckIcon size={10} />}
          </ColorSwatch>
        </UnstyledButton>
      ))}
    </Group>
  );
}

/** One swatch, which opens the palette. */
export function ColorSwatchPicker({ value, onChange }: Props) {
  const { t } = useTranslation();
  const [isOpen, setOpen] = useState(false);
  const colour = value ?? DEFAULT_COLOUR;
  return (
    <Popover opened={isOpen} onChange={setOpen} position="bottom-start" shadow="md" trapFocus returnFocus>
      <Popover.Target>
        <UnstyledButton
          display="block"
          bdrs="xl"
          aria-label={t('doctorSettings.color', 'Couleur')}
          onClick={() => setOpen(!isOpen)}
        >
          <ColorSwatch color={colour} size={22} />
        </UnstyledButton>
      </Popover.Target>
      <Popover.Dropdown>
        <ColourSwatches
          isPopover
          value={colour}
          onChange={(chosen) => {
            // The picker controls the popover itself, so a choice doesn't close it without this
            // line.
            setOpen(false);
            onChange(chosen);
          }}
        />
      </Popover.Dropdown>
    </Popover>
  );
}

/**
 * A missing colour is grey here, not the picker's default, and `flex="none"` keeps the dot round
 * in a narrow row.
 */
export const ColourDot = ({ colour }: { colour: string | null | undefined }) => (
  <ColorSwatch color={colour ?? '#868e96'} size={12} withShadow={false} flex="none" />
);
