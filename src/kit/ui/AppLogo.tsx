/*
 * Shows the app's icon with an optional label of the version from `package.json`. The label can
 * also stand alone, with its own class and size.
 */
import { version } from '../../../package.json';
import logo from '../../../resources/icons/icon.svg';
import { mergeClassNames } from './mergeClassNames.ts';
import './appLogo.css';

/**
 * An empty `alt` hides the whole block from screen readers, label included.
 */
export function AppLogo({ alt = 'Vorlen', showBuildLabel = true }) {
  return (
    <div className="app-logo" data-labelled={showBuildLabel || undefined} aria-hidden={!alt || undefined}>
      <img src={logo} alt={alt} width={88} height={88} draggable={false} />
      {showBuildLabel && <BuildLabel />}
    </div>
  );
}

export interface BuildLabelProps {
  className?: string;
  size?: 'default' | 'small';
}

export function BuildLabel({ className = 'build-label-below', size = 'default' }: BuildLabelProps) {
  return (
    <p className={mergeClassNames('build-label', className)} data-size={size}>
      BETA BUILD {versionLabel(version)}
    </p>
  );
}

/**
 * Drops one final `.0`: 1.4.0 becomes 1.4 and 2.0.0 becomes 2.0, while 1.4.10 stays as it is.
 */
export const versionLabel = (version: string) => version.replace(/\.0$/, '');
