/** The icons of task labels, by the names under which they are stored. */
export const labelIcons = [
  'check',
  'clock',
  'alert',
  'hourglass',
  'phone',
  'message',
  'mail',
  'printer',
  'pill',
  'flask',
  'scan',
  'stethoscope',
  'syringe',
  'heart',
  'calendar',
  'file',
  'signature',
  'euro',
  'user',
  'home',
  'flag',
  'star',
] as const;
export type LabelIcon = (typeof labelIcons)[number];

/** The colours of the theme that a label can have. */
export const labelColors = [
  'gray',
  'red',
  'pink',
  'violet',
  'indigo',
  'blue',
  'cyan',
  'teal',
  'green',
  'yellow',
  'orange',
] as const;
export type LabelColor = (typeof labelColors)[number];
