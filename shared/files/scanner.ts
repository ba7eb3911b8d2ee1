export const scanSources = ['flatbed', 'feeder'] as const;
/** One sheet, every sheet, or both sides of every sheet. */
export const feederModes = ['single', 'multi', 'duplex'] as const;
export const scanModes = ['Color', 'Gray', 'Text'] as const;

export interface ScanSettings {
  source: (typeof scanSources)[number];
  feederMode: (typeof feederModes)[number];
  mode: (typeof scanModes)[number];
  dpi: number;
  /** For the mode "Text", from 0 to 255. */
  threshold: number;
}

export const defaultScanSettings: ScanSettings = {
  source: 'flatbed',
  feederMode: 'multi',
  mode: 'Color',
  dpi: 300,
  threshold: 128,
};
