import {
  ActionIcon,
  Alert,
  Button,
  Card,
  createTheme,
  Input,
  type MantineColorsTuple,
  Modal,
  Paper,
  Table,
  Tooltip,
} from '@mantine/core';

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
  '#687177',
  '#545c62',
  '#373e43',
  '#21272c',
];
/** From the text to the deepest ground of the dark scheme. */
const dark: MantineColorsTuple = [
  '#dee2e5',
  '#b9bfc2',
  '#99a0a4',
  '#6e767b',
  '#444c51',
  '#30383c',
  '#242b30',
  '#191f23',
  '#12181c',
  '#0c1114',
];

/** Sizes of controls and the few things that a component has no prop for stand in theme.css. */
export const theme = createTheme({
  colors: { petrol, gray, dark },
  primaryColor: 'petrol',
  primaryShade: { light: 7, dark: 6 },
  autoContrast: true,
  black: gray[9],
  fontFamily: "'IBM Plex Sans Variable', system-ui, sans-serif",
  fontFamilyMonospace: "ui-monospace, 'Cascadia Mono', Menlo, 'DejaVu Sans Mono', monospace",
  fontSizes: { xs: '0.75rem', sm: '0.8125rem', md: '0.875rem', lg: '1rem', xl: '1.25rem' },
  lineHeights: { xs: '1.35', sm: '1.4', md: '1.45', lg: '1.5', xl: '1.4' },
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
  components: {
    ActionIcon: ActionIcon.extend({ defaultProps: { variant: 'subtle', color: 'gray' } }),
    Alert: Alert.extend({ defaultProps: { variant: 'light' } }),
    Button: Button.extend({ defaultProps: { size: 'sm' } }),
    Card: Card.extend({ defaultProps: { withBorder: true, padding: 'lg' } }),
    InputWrapper: Input.Wrapper.extend({ defaultProps: { size: 'sm' } }),
    Modal: Modal.extend({ defaultProps: { centered: true, transitionProps: { duration: 100 } } }),
    Paper: Paper.extend({ defaultProps: { withBorder: true } }),
    Table: Table.extend({ defaultProps: { verticalSpacing: 5, horizontalSpacing: 'sm' } }),
    Tooltip: Tooltip.extend({ defaultProps: { openDelay: 400, withArrow: true } }),
  },
});
