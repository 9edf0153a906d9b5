import type { PublishedCatalogue } from './publish.ts';

const PATH = /^\/free\/v1\/catalogue\/(emblems|[a-z]{2})\/(.+)$/;

/** Answers a request as the maker's host does: 200 with a tag, 304 while the tag holds, or 404. */
export function answerCatalogueRequest(
  { revision, documents, emblems }: PublishedCatalogue,
  url: string,
  options: RequestInit = {},
): Response {
  const [, place, path = ''] = PATH.exec(new URL(url).pathname) ?? [];
  const isEmblem = place === 'emblems';
  const text = (isEmblem ? emblems : documents).get(path);
  if (place === undefined || text === undefined) return new Response(null, { status: 404 });
  const etag = `"${revision}"`;
  if (new Headers(options.headers).get('If-None-Match') === etag) {
    return new Response(null, { status: 304 });
  }
  const type = isEmblem ? 'image/svg+xml' : 'application/json';
  return new Response(text, { headers: { 'Content-Type': type, ETag: etag } });
}
