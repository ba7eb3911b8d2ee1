import { Combobox, Group, useCombobox } from '@mantine/core';
import { IconCheck } from '@tabler/icons-react';
import { type ReactNode, useLayoutEffect, useState } from 'react';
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
  /** A field above the list that searches it, with this placeholder. */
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
      setTyped('');
    },
  });
  const words = foldName(typed).split(' ').filter(Boolean);
  const isNamed = ({ name }: PickOption) => words.every((word) => foldName(name).includes(word));
  const shown = groups
    .map(({ label, options }) => ({
      label,
      options: options.filter((each) => each.isFixed || isNamed(each)),
    }))
    .filter(({ options }) => options.length > 0);
  // Enter takes what bears the typed name. What is only always there is nobody's answer to a misspelt one.
  const firstNamed = words.length ? shown.flatMap(({ options }) => options).findIndex(isNamed) : -1;
  useLayoutEffect(() => {
    if (firstNamed < 0) list.resetSelectedOption();
    else list.selectOption(firstNamed);
  }, [typed]);

  return (
    <Combobox
      store={list}
      width={width}
      position="bottom-start"
      onOptionSubmit={(value) => {
        onPick(value);
        if (isMultiple) return;
        list.closeDropdown();
        // The search field leaves with the list.
        list.targetRef.current?.querySelector('button')?.focus();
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
            onChange={(event) => setTyped(event.currentTarget.value)}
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
