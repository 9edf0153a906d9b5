import { createHash } from 'node:crypto';
import type { PageResponse } from '../platform.ts';

/**
 * A browser puts no local address and no plain http into a frame of a secure page. So a foreign
 * page stands on an origin that nobody serves, and its requests are fetched from its real one.
 */
export class ForeignSite {
  /** A site of its own for each home: its own storage, and a process apart from the window's. */
  readonly origin: string;
  readonly realOrigin: string;
  readonly #home: string;

  constructor(home: string) {
    const name = createHash('sha256').update(home).digest('hex').slice(0, 32);
    this.origin = `https://foreign-${name}.localhost`;
    this.realOrigin = new URL(home).origin;
    this.#home = home;
  }

  /** The address as the network knows it. */
  real(url: string): string {
    return moved(url, this.origin, this.realOrigin);
  }

  /** The address as the page knows it. */
  framed(url: string): string {
    return moved(url, this.realOrigin, this.origin);
  }

  owns(url: string): boolean {
    return this.real(url).startsWith(`${this.realOrigin}/`);
  }

  isHome(url: string): boolean {
    return this.real(url).startsWith(this.#home);
  }

  /** A request names the origin that the site expects of its own pages. */
  realHeaders(headers: Record<string, string>): Record<string, string> {
    return Object.fromEntries(
      Object.entries(headers).map(([name, value]) => [
        name,
        /^(origin|referer)$/i.test(name) ? this.real(value) : value,
      ]),
    );
  }

  /** The answer without its ban on framing, and with a redirect that leads through here again. */
  framedResponse(url: string, response: PageResponse): PageResponse {
    const { 'x-frame-options': _ban, ...headers } = response.headers;
    const { location, 'content-security-policy': policy } = headers;
    if (location) headers.location = this.framed(new URL(location, this.real(url)).href);
    if (policy) {
      headers['content-security-policy'] = policy.replace(/frame-ancestors[^;,]*;?/gi, '');
    }
    return { ...response, headers };
  }

  /**
   * Runs beside the page and keeps it at home. The window's own policy would stop a way out too,
   * but only by putting an error in the page's place.
   */
  get stayAtHome(): string {
    const homes = [this.#home, this.framed(this.#home)].map((home) => JSON.stringify(home));
    return `
      const [realHome, home] = [${homes}];
      if (parent === top) navigation.addEventListener('navigate', (event) => {
        const { url, sameDocument } = event.destination;
        if (sameDocument || url.startsWith(home) || event.downloadRequest !== null) return;
        event.preventDefault();
        if (url.startsWith(realHome)) location.assign(home + url.slice(realHome.length));
      });
    `;
  }
}

function moved(url: string, from: string, to: string): string {
  return url === from || url.startsWith(`${from}/`) ? to + url.slice(from.length) : url;
}
