/** A call by HTTP, on its way from the service worker through the page to the back end. */
export interface FileRequest {
  url: string;
  method: string;
  headers: Record<string, string>;
  body: Uint8Array | null;
}

export interface FileResponse {
  status: number;
  headers: Record<string, string>;
  body: Uint8Array | string;
}
