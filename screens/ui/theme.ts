import {
  ActionIcon,
  Alert,
  Button,
  type CSSVariablesResolver,
  createTheme,
  Input,
  type MantineColorsTuple,
  Modal,
  Paper,
  Tooltip,
} from '@mantine/core';
import i18next from 'i18next';
import type { KeyboardEvent, MouseEvent } from 'react';
import { speakMarkedOption } from './lists/speak-marked-option.ts';

/** The one accent: what can be done next, and where one is. Red, yellow and green only carry a meaning. */
const petrol: MantineColorsTuple = [
  '#f0f9fb',
  '#dbf2f7',
  '#b7e4ed',
  '#8acfde',
  '#58b6c8',
  '#2a9aae',
  '#0e8193',
  '#006877',
  '#00515e',
  '#013a43',
];
const gray: MantineColorsTuple = [
  '#f8fafb',
  '#f2f4f5',
  '#e6eaec',
  '#d8dde0',
  '#c5ccd0',
  '#a1a9ae',
  '#636c72',
  '#545c62',
  '#373e43',
  '#21272c',
];
/** The dark scheme's shades, from the text colour to the darkest background. */
const dark: MantineColorsTuple = [
  '#dee2e5',
  '#b9bfc2',
  '#a0a7ab',
  '#6e767b',
  '#444c51',
  '#30383c',
  '#242b30',
  '#191f23',
  '#12181c',
  '#0c1114',
];

/** Enter takes the first suggestion for what was typed. */
const suggests = { defaultProps: { selectFirstOptionOnChange: true } };

/** Backspace removes a choice, but not while it is held to erase a text. */
function stopAtEmptyField(event: KeyboardEvent<HTMLInputElement>): void {
  if (event.key === 'Backspace' && event.repeat && !event.currentTarget.value) event.preventDefault();
}

/** Nothing stands before the cursor. The field would put it back there late, before what is typed next: "12,5" became 0,51. */
function ignoreAtStart(event: KeyboardEvent): void {
  const { selectionStart, selectionEnd } = event.target as HTMLInputElement;
  if (event.key === 'Backspace' && selectionStart === 0 && selectionEnd === 0) event.stopPropagation();
}

/** Control sizes, and the few things that a component has no prop for, are in theme.css. */
export const theme = createTheme({
  colors: { petrol, gray, dark },
  primaryColor: 'petrol',
  primaryShade: { light: 7, dark: 6 },
  autoContrast: true,
  black: gray[9],
  fontFamily: "'IBM Plex Sans Variable', system-ui, sans-serif",
  fontFamilyMonospace: "ui-monospace, 'Cascadia Mono', Menlo, 'DejaVu Sans Mono', monospace",
  fontSizes: { xs: '0.75rem', sm: '0.875rem', md: '0.875rem', lg: '1rem', xl: '1.25rem' },
  fontWeights: { regular: '400', medium: '500', bold: '600' },
  lineHeights: { xs: '1.35', sm: '1.45', md: '1.45', lg: '1.5', xl: '1.4' },
  spacing: { xs: '0.25rem', sm: '0.5rem', md: '0.75rem', lg: '1rem', xl: '1.5rem' },
  defaultRadius: 'sm',
  headings: {
    fontWeight: '600',
    sizes: {
      h1: { fontSize: '1.25rem', lineHeight: '1.4' },
      h2: { fontSize: '1rem', lineHeight: '1.5' },
      h3: { fontSize: '0.875rem', lineHeight: '1.45' },
    },
  },
  cursorType: 'pointer',
  respectReducedMotion: true,
  // Components that the first page doesn't show have plain objects: `extend` would put them into the entry script.
  components: {
    ActionIcon: ActionIcon.extend({ defaultProps: { variant: 'subtle', color: 'gray' } }),
    Alert: Alert.extend({
      defaultProps: { variant: 'light' },
      // It would clip the focus rings of buttons.
      styles: { message: { overflow: 'visible' } },
    }),
    Autocomplete: suggests,
    Badge: { defaultProps: { color: 'gray', variant: 'light', radius: 'sm', tt: 'none', fw: 500 } },
    Button: Button.extend({ defaultProps: { size: 'sm' } }),
    Card: { defaultProps: { withBorder: true, padding: 'lg' } },
    ComboboxOptions: { defaultProps: { ref: speakMarkedOption } },
    // So that a file can be chosen again after it was corrected.
    FileButton: {
      defaultProps: {
        inputProps: {
          onClick: ({ currentTarget }: MouseEvent<HTMLInputElement>) => {
            currentTarget.value = '';
          },
        },
      },
    },
    // A field's description goes below it, so that the fields of a row stay aligned.
    InputWrapper: Input.Wrapper.extend({
      defaultProps: { inputWrapperOrder: ['label', 'input', 'error', 'description'] },
    }),
    Modal: Modal.extend({
      defaultProps: {
        centered: true,
        padding: 'lg',
        size: '28rem',
        overlayProps: { backgroundOpacity: 0.4 },
        transitionProps: { duration: 100 },
        // Only parts of a page scroll. The lock would restyle the whole page each time a dialog opens or closes.
        lockScroll: false,
      },
    }),
    MultiSelect: { defaultProps: { ...suggests.defaultProps, onKeyDown: stopAtEmptyField } },
    Notification: {
      defaultProps: () => ({
        closeButtonProps: { 'aria-label': i18next.t('ui.closeNotice', 'Masquer le message') },
      }),
    },
    // Above its button, and under what opens over the page.
    Indicator: { defaultProps: { zIndex: 1 } },
    // The arrow keys would change an amount by one.
    NumberInput: {
      defaultProps: { withKeyboardEvents: false, wrapperProps: { onKeyDownCapture: ignoreAtStart } },
    },
    PasswordInput: {
      defaultProps: () => ({
        visibilityToggleButtonProps: {
          'aria-label': i18next.t('ui.showPassword', 'Afficher le mot de passe'),
        },
      }),
    },
    Paper: Paper.extend({ defaultProps: { withBorder: true } }),
    Select: suggests,
    Switch: { defaultProps: { withThumbIndicator: false } },
    Table: { defaultProps: { verticalSpacing: 5, horizontalSpacing: 'sm' } },
    Tabs: { defaultProps: { variant: 'pills' } },
    // Somebody's own words, unless the field says `spellCheck={false}`.
    Textarea: { defaultProps: { 'data-spellcheck-field': true } },
    Tooltip: Tooltip.extend({ defaultProps: { openDelay: 400, withArrow: true } }),
  },
});

const meanings = ['red', 'orange', 'yellow', 'green', 'blue', 'petrol', 'gray'];

/** The usual shades are too pale under white text. */
const redButtons = {
  '--mantine-color-red-filled': 'var(--mantine-color-red-9)',
  '--mantine-color-red-filled-hover': 'color-mix(in srgb, var(--mantine-color-red-9) 85%, black)',
};

/** The light and dark colours of the page, surfaces, lines and accent, and the tints for statuses. */
export const cssVariables: CSSVariablesResolver = () => ({
  variables: {},
  light: {
    ...redButtons,
    '--ground': 'var(--mantine-color-gray-1)',
    '--surface': 'var(--mantine-color-white)',
    '--line': 'var(--mantine-color-gray-3)',
    '--switch-off': 'var(--mantine-color-gray-5)',
    '--accent-text': 'var(--mantine-color-petrol-7)',
    '--accent-ground': 'var(--mantine-color-petrol-1)',
    '--mantine-color-error': 'var(--mantine-color-red-9)',
    // The usual tint is the colour of the page: a grey badge would have no body there.
    '--mantine-color-gray-light': 'var(--mantine-color-gray-2)',
    '--mantine-color-gray-light-hover':
      'color-mix(in srgb, var(--mantine-color-gray-2), var(--mantine-color-gray-3))',
    '--mantine-color-placeholder': 'var(--mantine-color-dimmed)',
    '--mantine-color-red-text': 'var(--mantine-color-red-9)',
    // Even the darkest shades of these colours are too pale to read.
    '--mantine-color-orange-text': 'color-mix(in srgb, var(--mantine-color-orange-9) 75%, black)',
    '--mantine-color-green-light-color': 'color-mix(in srgb, var(--mantine-color-green-9) 75%, black)',
    '--mantine-color-yellow-light-color': 'color-mix(in srgb, var(--mantine-color-yellow-9) 60%, black)',
  },
  dark: {
    ...redButtons,
    '--ground': 'var(--mantine-color-dark-8)',
    '--surface': 'var(--mantine-color-dark-7)',
    '--line': 'var(--mantine-color-dark-5)',
    '--switch-off': 'var(--mantine-color-dark-4)',
    '--accent-text': 'var(--mantine-color-petrol-3)',
    '--accent-ground': tint('petrol', 7, 45),
    '--mantine-color-error': 'var(--mantine-color-red-5)',
    '--mantine-color-placeholder': 'var(--mantine-color-dimmed)',
    ...Object.fromEntries(
      meanings.flatMap((color) => [
        [`--mantine-color-${color}-light`, tint(color, 8, 24)],
        [`--mantine-color-${color}-light-hover`, tint(color, 8, 36)],
        [`--mantine-color-${color}-light-color`, `var(--mantine-color-${color}-3)`],
      ]),
    ),
  },
});

function tint(color: string, shade: number, percent: number): string {
  return `color-mix(in srgb, var(--mantine-color-${color}-${shade}) ${percent}%, var(--mantine-color-dark-7))`;
}
