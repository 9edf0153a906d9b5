import { Component, type ReactNode } from 'react';
import { sentenceOf } from '../lib/sentence.ts';
import { Button } from './button.tsx';
import { Caption } from './marks.tsx';
import { Notice } from './panels.tsx';

interface ViewBoundaryProps {
  /** In a bar, where there is only room for a few words. */
  inBar?: boolean;
  /** What else helps. */
  help?: ReactNode;
  children: ReactNode;
}

/** Keeps an error in drawing within the view that has it, and tells it there. */
export class ViewBoundary extends Component<ViewBoundaryProps, { failure: string | null }> {
  override state = { failure: null };

  static getDerivedStateFromError(error: unknown) {
    return { failure: sentenceOf(error) };
  }

  override render() {
    const { failure } = this.state;
    if (failure === null) return this.props.children;
    if (this.props.inBar) {
      return (
        <Caption icon="alert-triangle" tone="warn" title={failure}>
          Not shown
        </Caption>
      );
    }
    return (
      <Notice
        role="alert"
        tone="error"
        title="This could not be drawn"
        action={
          <>
            {this.props.help}
            <Button onClick={() => this.setState({ failure: null })}>Try again</Button>
          </>
        }
      >
        {failure}
      </Notice>
    );
  }
}
