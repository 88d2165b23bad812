function () {
  if (this.multiple || this.size > 1) return null;
  return {
    chosen: this.selectedIndex,
    options: [...this.options].map((option) => ({
      label: option.label || option.text,
      group: option.parentElement.label,
      disabled: option.disabled || !!option.parentElement.disabled,
    })),
  };
}
