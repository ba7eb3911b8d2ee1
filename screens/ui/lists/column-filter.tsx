/*
 * Shows a filter button whose popover holds one text field. The caller keeps the text: each change
 * goes out through `onChange` and returns as `value`, while only the open state lives here.
 * Closing the popover therefore keeps the filter, and the filled icon tells that one is set.
 */
import { ActionIcon, Popover, TextInput } from '@mantine/core';
import { IconFilter, IconFilterFilled } from '@tabler/icons-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';

export interface ColumnFilter {
  value: string;
  onChange(value: string): void;
}

/** The button in a column's heading that opens its filter. */
export function ColumnFilterButton({ title, value, onChange }: ColumnFilter & { title: string }) {
  const { t } = useTranslation();
  const [isOpen, setOpen] = useState(false);
  // Names both the button, which shows only an icon, and the field.
  const label = t('ui.filterColumn', 'Filtrer : {{column}}', { column: title });
  return (
    <Popover opened={isOpen} onChange={setOpen} position="bottom-end" trapFocus returnFocus>
      <Popover.Target>
        <ActionIcon size="sm" aria-label={label} data-filter={!!value} onClick={() => setOpen(!isOpen)}>
          {value ? <IconFilterFilled size={14} /> : <IconFilter size={14} />}
        </ActionIcon>
      </Popover.Target>
      <Popover.Dropdown p="xs">
        <TextInput
          aria-label={label}
          placeholder={title}
          autoComplete="off"
          value={value}
          onChange={(event) => onChange(event.currentTarget.value)}
          onKeyDown={(event) => {
            if (event.key !== 'Enter') return;
            // The button gets the focus back, and would take the same keystroke.
            event.preventDefault();
            // Nothing is left to submit, as each change has already been passed on.
            setOpen(false);
          }}
        />
      </Popover.Dropdown>
    </Popover>
  );
}
