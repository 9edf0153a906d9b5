import type { z } from 'zod';
import type { DesktopCommand } from './types.ts';
import { desktopCommandSchema } from './vocabulary.ts';

/**
 * Reads a record that arrived from a page. A refusal names every field at fault and none of the
 * values: a record may carry a password.
 */
export function parseCommand(record: unknown): DesktopCommand {
  const parsed = desktopCommandSchema.safeParse(record);
  if (parsed.success) return parsed.data;
  throw new Error(refusalOf(parsed.error.issues));
}

function refusalOf(issues: readonly z.core.$ZodIssue[]): string {
  // The vocabulary's own sentences are for a person, who typed an address that is none.
  if (issues.every((issue) => issue.code === 'custom')) {
    return issues.map((issue) => issue.message).join('. ');
  }
  return `The desk cannot act on this request. ${issues.map(complaintOf).join('; ')}`;
}

function complaintOf(issue: z.core.$ZodIssue): string {
  const field = issue.path.map(String).join('.');
  if (field === 'type') return 'type: not the name of a command';
  return field ? `${field}: ${issue.message}` : issue.message;
}
