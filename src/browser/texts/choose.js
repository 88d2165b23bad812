function (index) {
  if (this.selectedIndex === index) return;
  this.selectedIndex = index;
  for (const kind of ["input", "change"]) this.dispatchEvent(new Event(kind, { bubbles: true }));
}
