import { extname } from 'node:path';

const IMAGE_TYPES: Readonly<Record<string, string>> = {
  'image/png': 'png',
  'image/jpeg': 'jpg',
  'image/webp': 'webp',
  'image/gif': 'gif',
  'image/avif': 'avif',
  'image/bmp': 'bmp',
  'image/svg+xml': 'svg',
};

const CONTENT_TYPES = new Map(
  Object.entries(IMAGE_TYPES).map(([type, extension]) => [`.${extension}`, type]),
);

/** The extension under which a picture of this type is stored, or none for anything else. */
export function extensionOf(contentType: string): string | undefined {
  return Object.hasOwn(IMAGE_TYPES, contentType) ? IMAGE_TYPES[contentType] : undefined;
}

export function contentTypeOfFile(file: string): string {
  return CONTENT_TYPES.get(extname(file)) ?? 'application/octet-stream';
}

const XML_DECLARATION = String.raw`<\?xml[\s\S]*?\?>`;
// Spelled so that a comment ends at its first "-->"; otherwise a page full of comments could be
// split in more ways than there is time to try.
const COMMENT = String.raw`<!--(?:(?!-->)[\s\S])*-->`;
const DOCTYPE = '<!DOCTYPE[^>]*>';
const SVG_START = new RegExp(
  String.raw`^\s*(?:${XML_DECLARATION}\s*)?(?:(?:${COMMENT}|${DOCTYPE})\s*)*<svg[\s>]`,
  'i',
);

/** Tells a drawing from the error page that some servers send under a drawing's name. */
export function looksLikeSvg(bytes: Uint8Array): boolean {
  return SVG_START.test(Buffer.from(bytes.subarray(0, 2048)).toString('utf8'));
}
