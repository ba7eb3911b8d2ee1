import { Badge, CloseButton, Text } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import type { TaskLabel } from '#shared/tasks/settings.ts';
import { nameOf } from '../names.ts';
import { iconsOfLabels } from './label-icons.ts';

interface Props {
  label: TaskLabel;
  /** Smaller, and a label with a short text shows only that. */
  isOnCard?: boolean;
  onRemove?(): void;
}

/** A label in its colour. */
export function LabelChip({ label, isOnCard, onRemove }: Props) {
  const { t } = useTranslation();
  const name = nameOf(label);
  const short = label.text || (label.icon ? null : name);
  const Icon = label.icon && iconsOfLabels[label.icon].Icon;
  return (
    <Badge
      color={label.color}
      size={isOnCard ? 'sm' : 'md'}
      title={name}
      // Text in the colour itself would be too pale on its tint.
      c="var(--mantine-color-text)"
      leftSection={
        Icon && (
          <Icon size={isOnCard ? 12 : 14} color={`var(--mantine-color-${label.color}-filled)`} aria-hidden />
        )
      }
      rightSection={
        onRemove && (
          <CloseButton
            size="xs"
            aria-label={`${t('tasks.board.remove', 'Retirer')} : ${name}`}
            onClick={(event) => {
              event.stopPropagation();
              onRemove();
            }}
          />
        )
      }
    >
      {short ?? name}
      {short && !isOnCard && short !== name && (
        <Text span inherit fw={400} ml="xs">
          {name}
        </Text>
      )}
    </Badge>
  );
}
