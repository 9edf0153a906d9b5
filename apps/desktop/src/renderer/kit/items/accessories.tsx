import type { CSSProperties } from 'react';
import type { Accessory, AppliedValue } from '#shared/answers/accessories.ts';
import { resizedImageUrl } from '#shared/images.ts';
import { Thumbnail } from '../thumbnail.tsx';
import { Tip } from '../tip.tsx';
import {
  accessoryFacts,
  accessoryName,
  appliedValueLabel,
  appliedValueLines,
  describeAccessory,
  isScrapable,
  scrapedPercent,
} from './accessory-words.ts';

/** An accessory's tip stands clear of the picture, which grows under the pointer. */
const ACCESSORY_RISE = 25;

const keyOf = ({ kind, slot }: Accessory) => `${kind} ${slot}`;

/** A sticker fades as it is scraped off. */
const faded = (accessory: Accessory) => ({ opacity: 1 - 0.7 * (scrapedPercent(accessory) / 100) });

/** The strip on a tile or in a row. */
export function CompactAccessories({ accessories }: { accessories?: readonly Accessory[] | null }) {
  if (!accessories?.length) return null;
  return (
    <span
      className="accessories"
      role="img"
      aria-label={`Applied: ${accessories.map(describeAccessory).join('; ')}`}
    >
      {accessories.map((accessory) => {
        const scraped = scrapedPercent(accessory);
        return (
          <span key={keyOf(accessory)} title={describeAccessory(accessory)}>
            <span style={faded(accessory)}>
              <Thumbnail url={accessory.imageUrl} name="" fill />
            </span>
            {scraped > 0 && (
              <i className="scrape" style={{ '--scraped': `${scraped}%` } as CSSProperties} />
            )}
          </span>
        );
      })}
    </span>
  );
}

interface InspectorAccessoriesProps {
  accessories?: readonly Accessory[] | null;
  value?: AppliedValue | null;
  /** Opens the item page of an accessory. */
  onOpen?: (marketHashName: string) => void;
}

/** Each accessory with its explanation, and what they add to the item's price. */
export function InspectorAccessories({ accessories, value, onOpen }: InspectorAccessoriesProps) {
  if (!accessories?.length) return null;
  return (
    <ul className="applied" aria-label="Applied stickers and charms">
      {accessories.map((accessory) => {
        const { imageUrl, marketHashName } = accessory;
        const name = accessoryName(accessory);
        const opens = onOpen && marketHashName;
        return (
          <li key={keyOf(accessory)}>
            <Tip
              rise={ACCESSORY_RISE}
              content={<Lines lines={[name, ...accessoryFacts(accessory)]} />}
              onPress={opens ? () => onOpen(marketHashName) : undefined}
              pressLabel={`Open ${name} on the Items page`}
            >
              <span className="picture" style={faded(accessory)}>
                <Thumbnail
                  url={resizedImageUrl(imageUrl, 256) ?? imageUrl}
                  standIn={imageUrl}
                  name={name}
                  fill
                />
              </span>
              {isScrapable(accessory) && `${scrapedPercent(accessory)}%`}
            </Tip>
          </li>
        );
      })}
      {value && (
        <li className="value">
          <Tip wide content={<Lines lines={appliedValueLines(value)} />}>
            {appliedValueLabel(value)}
          </Tip>
        </li>
      )}
    </ul>
  );
}

function Lines({ lines }: { lines: string[] }) {
  return lines.map((line) => (
    <span key={line} className="line">
      {line}
    </span>
  ));
}
