import { Combobox, Group, useCombobox } from '@mantine/core';
import { IconCheck } from '@tabler/icons-react';
import { type ReactNode, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { foldName } from '#shared/patients/names.ts';

export interface PickOption {
  value: string;
  /** What a search compares, and a screen reader says. */
  name: string;
  show?: ReactNode;
  isOn?: boolean;
  /** Stays in the list whatever is typed. */
  isFixed?: boolean;
}

interface Props {
  /** The button that opens the list. It gets its `onClick` from here. */
  target: (open: () => void, isOpen: boolean) => ReactNode;
  groups: readonly { label?: string; options: readonly PickOption[] }[];
  onPick(value: string): void;
  /** For a long list: a field above it, with this placeholder. */
  search?: string;
  /** Several can be chosen, so the list stays open. */
  isMultiple?: boolean;
  width?: string;
  footer?: ReactNode;
}

/** A list in a popover, from which one or several things are picked. The arrow keys move, Enter picks, Escape closes. */
export function PickList({ target, groups, onPick, search, isMultiple, width = '20rem', footer }: Props) {
  const { t } = useTranslation();
  const [typed, setTyped] = useState('');
  const list = useCombobox({
    onDropdownOpen: () => (search ? list.focusSearchInput() : list.focusTarget()),
    onDropdownClose: () => {
      list.resetSelectedOption();
      list.focusTarget();
      setTyped('');
    },
  });
  const words = foldName(typed).split(' ').filter(Boolean);
  const isFound = ({ name, isFixed }: PickOption) =>
    isFixed || words.every((word) => foldName(name).includes(word));
  const shown = groups
    .map(({ label, options }) => ({ label, options: options.filter(isFound) }))
    .filter(({ options }) => options.length > 0);

  return (
    <Combobox
      store={list}
      width={width}
      position="bottom-start"
      onOptionSubmit={(value) => {
        onPick(value);
        if (!isMultiple) list.closeDropdown();
      }}
    >
      <Combobox.Target targetType="button" withAriaAttributes={false}>
        {/* The popover hangs from this element; the button in it opens it. */}
        <span>{target(() => list.toggleDropdown(), list.dropdownOpened)}</span>
      </Combobox.Target>
      <Combobox.Dropdown>
        {search && (
          <Combobox.Search
            value={typed}
            onChange={(event) => {
              setTyped(event.currentTarget.value);
              list.selectFirstOption();
            }}
            placeholder={search}
            aria-label={search}
          />
        )}
        <Combobox.Options mah="min(22rem, 60vh)" style={{ overflowY: 'auto' }}>
          {shown.length === 0 && <Combobox.Empty>{t('ui.noneFound', 'Aucun résultat')}</Combobox.Empty>}
          {shown.map(({ label, options }, index) => (
            <Combobox.Group key={label ?? index} label={label}>
              {options.map(({ value, name, show, isOn }) => (
                <Combobox.Option key={value} value={value} active={isOn}>
                  <Group justify="space-between" wrap="nowrap" gap="sm">
                    {show ?? name}
                    {isOn && <IconCheck size={16} />}
                  </Group>
                </Combobox.Option>
              ))}
            </Combobox.Group>
          ))}
        </Combobox.Options>
        {footer && <Combobox.Footer>{footer}</Combobox.Footer>}
      </Combobox.Dropdown>
    </Combobox>
  );
}
