/**
 * A window for somebody else's site. Its page has no bridge and opens no other window. It begins
 * with these cookies and nothing else, and all it stores is forgotten when it closes.
 */
export interface PrivateWindowOptions {
  url: string;
  title: string;
  width: number;
  height: number;
  cookies: { url: string; name: string; value: string }[];
  /** Any other address is not gone to. */
  mayVisit(url: string): boolean;
  /** Hears a post before it goes out unchanged. */
  onPost(url: string, body: string): void;
  onPostAnswered(url: string): void;
}

export interface PrivateWindow {
  /** Ends when the window is gone, or its first page could not be loaded. */
  ended: Promise<void>;
  /** Closes it if it is still open, and forgets what it stored. Never fails. */
  close(): Promise<void>;
}
