/** Two letters as a project icon, in the style of the icon files. */
export const ProjectLetters = ({ letters, color }: { letters: string; color: string }) => (
  <svg viewBox="0 0 96 96">
    <rect width="96" height="96" rx="25" fill={color} />
    <text x="48" y="50" textAnchor="middle" dominantBaseline="central" fontSize="40" fontWeight="600" fill="#fff">
      {letters}
    </text>
  </svg>
);
