import type { ImageOptions, PdfOptions } from '#desktop/desktop.ts';

/** What the back end asks of its page. */
export interface Page {
  ready(): void;
  /** Gets a frame of the bridge that nobody asked for: an event. */
  receive(frame: string): void;
  saveFile(name: string, bytes: Uint8Array): Promise<void>;
  chooseFiles(extensions: string[], many: boolean): Promise<{ name: string; bytes: Uint8Array }[]>;
  openAddress(address: string): void;
  renderPdf(html: string, options: PdfOptions): Promise<Uint8Array>;
  renderImages(html: string, options: ImageOptions): Promise<Uint8Array[]>;
  evaluate(html: string, expression: string): Promise<unknown>;
}
