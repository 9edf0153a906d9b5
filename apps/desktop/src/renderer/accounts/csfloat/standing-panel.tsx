import { Badge, Caption, ProgressBar } from '../../kit/marks.tsx';
import { Panel, PanelHeader } from '../../kit/panels.tsx';
import { formatRelative } from '../../lib/time/format.ts';
import { humanize, plural } from '../../lib/words/text.ts';
import { STANDING_SCALE, type StandingRating } from './standing.ts';

export function StandingPanel({ rating }: { rating: StandingRating | null }) {
  const current = rating?.index ?? -1;
  return (
    <Panel>
      <PanelHeader
        title="Standing"
        icon="shield-check"
        actions={
          rating && (
            <Badge tone="quiet" icon="clock">
              {formatRelative(rating.observedAt)}
            </Badge>
          )
        }
      />
      <div className="panel-body">
        <div
          className="standing-meter"
          role="img"
          aria-label={rating ? `Standing: ${rating.label}` : 'Standing not read'}
        >
          {STANDING_SCALE.map(({ value, label, tone }, index) => (
            <span
              key={value}
              data-tone={tone}
              data-current={index === current || undefined}
              data-passed={index < current || undefined}
            >
              {label}
            </span>
          ))}
        </div>
        {rating && <StandingFacts {...rating} />}
      </div>
    </Panel>
  );
}

function StandingFacts({
  daysToImprove,
  nextPenalty,
  penaltyProgress,
  restrictions,
}: StandingRating) {
  return (
    <>
      {(daysToImprove !== null || nextPenalty) && (
        <div className="standing-facts">
          {daysToImprove !== null && (
            <Caption icon="clock">Improves in {plural(daysToImprove, 'day')}</Caption>
          )}
          {nextPenalty && (
            <Caption icon="alert-triangle">Next: {nextPenalty.toLowerCase()}</Caption>
          )}
        </div>
      )}
      {penaltyProgress !== null && penaltyProgress > 0 && (
        <div className="penalty">
          <Caption>Penalty progress</Caption>
          <ProgressBar value={penaltyProgress} max={1} tone="warn" label="Penalty progress" />
        </div>
      )}
      {restrictions.length > 0 && (
        <div className="standing-facts">
          {restrictions.map(({ category, createdAt }) => (
            <Caption
              key={`${category} ${createdAt}`}
              icon={category === 'pardon' ? 'check-circle' : 'ban'}
            >
              {humanize(category)} <span className="quiet">{formatRelative(createdAt)}</span>
            </Caption>
          ))}
        </div>
      )}
    </>
  );
}
